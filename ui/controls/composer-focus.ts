import { type RefObject, useLayoutEffect } from 'react'
import { useAppStore } from '../store'

/**
 * The message box gets the focus that nobody has, or that is in an element about to go. Whoever took
 * it meanwhile keeps it.
 */
export function leaveFocusToComposer(leaving?: HTMLElement | null): void {
  const { activeElement, body } = document
  if (activeElement === body || leaving?.contains(activeElement)) {
    useAppStore.getState().requestComposerFocus()
  }
}

/** The message box is next when the element goes away. */
export function useComposerFocusAfter(element: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const leaving = element.current
    return () => leaveFocusToComposer(leaving)
  }, [element])
}
