import { type RefObject, useLayoutEffect } from 'react'
import { useAppStore } from '../store'

/** The message box gets the focus when an element goes away that had it, or whose button did. */
export function useComposerFocusAfter(element: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const leaving = element.current
    return () => {
      const { activeElement, body } = document
      // A button that was disabled on its press has lost it already.
      if (activeElement === body || leaving?.contains(activeElement)) {
        useAppStore.getState().requestComposerFocus()
      }
    }
  }, [element])
}
