import { type RefObject, useEffect, useRef } from 'react'
import { useAppStore } from '../../../store'
import type { PendingInsert } from '../../../store/prompts/composer'
import { useChatVisible } from '../../../store/views/visibility'
import { typeText } from './edit-field'

/** Takes the text that other views hand over, once the field can be seen. */
export function usePendingInsert(
  field: RefObject<HTMLTextAreaElement | null>,
  onInserted: () => void,
): void {
  const pending = useAppStore((state) => state.pendingInsert)
  const isVisible = useChatVisible()
  const waiting = useRef<PendingInsert | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each insert
  useEffect(() => {
    const text = field.current
    if (!pending || !text) return
    if (!isVisible) {
      waiting.current = pending
      return
    }
    // What had to wait may find another text than the one it was meant to replace.
    const replaces = pending.replace && (waiting.current !== pending || text.value.trim() === '')
    if (replaces) typeText(text, pending.text, 0, text.value.length)
    else typeText(text, pending.text)
    onInserted()
    useAppStore.getState().clearPendingInsert()
  }, [pending, isVisible])
}
