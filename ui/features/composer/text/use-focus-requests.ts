import { type RefObject, useEffect, useLayoutEffect } from 'react'
import { leaveFocusToComposer, useComposerFocusAfter } from '../../../controls/composer-focus'
import { focusBehindLayers } from '../../../controls/modal-focus'
import { useAppStore } from '../../../store'
import { useChatVisible } from '../../../store/views/visibility'

/** Gives the field the focus when it is asked for, as soon as the field can be seen. */
export function useFocusRequests(field: RefObject<HTMLTextAreaElement | null>): void {
  const isRequested = useAppStore((state) => state.composerFocusRequested)
  const clearRequest = useAppStore((state) => state.clearComposerFocusRequest)
  const isVisible = useChatVisible()

  // Whoever comes to the chat can type at once.
  useEffect(() => {
    if (isVisible) leaveFocusToComposer()
  }, [isVisible])

  // At once, or the next key is lost; a field that is only being shown takes the focus a frame later.
  useLayoutEffect(() => {
    if (!isRequested || !isVisible) return
    const focus = () => {
      if (field.current) focusBehindLayers(field.current)
      if (document.activeElement === field.current) clearRequest()
    }
    focus()
    const frame = requestAnimationFrame(focus)
    return () => cancelAnimationFrame(frame)
  }, [field, isRequested, isVisible, clearRequest])

  useEffect(() => {
    if (!isRequested) return
    document.addEventListener('focusin', clearRequest)
    return () => document.removeEventListener('focusin', clearRequest)
  }, [isRequested, clearRequest])

  // The field that takes this one's place is due its focus.
  useComposerFocusAfter(field)
}
