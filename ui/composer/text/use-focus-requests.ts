import { type RefObject, useEffect, useLayoutEffect } from 'react'
import { useAppStore } from '../../store'
import { useChatVisible } from '../../store/views/visibility'

/** Gives the field the focus when it is asked for, as soon as the field can be seen. */
export function useFocusRequests(field: RefObject<HTMLTextAreaElement | null>): void {
  const isRequested = useAppStore((state) => state.composerFocusRequested)
  const requestFocus = useAppStore((state) => state.requestComposerFocus)
  const clearRequest = useAppStore((state) => state.clearComposerFocusRequest)
  const isVisible = useChatVisible()

  // Whoever comes to the chat can type at once.
  useEffect(() => {
    if (isVisible && document.activeElement === document.body) requestFocus()
  }, [isVisible, requestFocus])

  // At once, or the next key is lost; a field that is only being shown takes the focus a frame later.
  useLayoutEffect(() => {
    if (!isRequested || !isVisible) return
    const focus = () => {
      field.current?.focus()
      if (document.activeElement === field.current) clearRequest()
    }
    focus()
    const frame = requestAnimationFrame(focus)
    return () => cancelAnimationFrame(frame)
  }, [field, isRequested, isVisible, clearRequest])

  useEffect(() => {
    if (!isRequested) return
    const onFocus = ({ target }: FocusEvent) => {
      if (target !== field.current) clearRequest()
    }
    document.addEventListener('focusin', onFocus)
    return () => document.removeEventListener('focusin', onFocus)
  }, [field, isRequested, clearRequest])

  // The field that takes this one's place is due its focus.
  useLayoutEffect(() => {
    const text = field.current
    return () => {
      if (text && document.activeElement === text) requestFocus()
    }
  }, [field, requestFocus])
}
