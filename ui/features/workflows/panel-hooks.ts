import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { useComposerFocusAfter } from '../../controls/composer-focus'
import { topLayer } from '../../controls/modal-focus'

/** What opens and closes the panel by itself, and what lies over it. */
const NOT_OUTSIDE = '[data-workflow-toggle], .context-menu, .dialog-overlay, dialog'

/**
 * Embedded, the panel waits for the release: its tab leaves with it, and the button that was
 * pressed would move from under the pointer before it is clicked.
 */
export function useCloseOnOutsidePress(
  panel: RefObject<HTMLElement | null>,
  embedded: boolean,
  close: () => void,
): void {
  useEffect(() => {
    const listening = new AbortController()
    const options = { signal: listening.signal, capture: true }
    const onPress = ({ target }: PointerEvent) => {
      if (!(target instanceof Element)) return
      if (panel.current?.contains(target) || target.closest(NOT_OUTSIDE)) return
      if (embedded) document.addEventListener('pointerup', close, options)
      else close()
    }
    document.addEventListener('pointerdown', onPress, options)
    return () => listening.abort()
  }, [panel, embedded, close])
}

/** For a button that its own press disables or removes. */
export const leaveFocusToPanel = (button: Element): void =>
  button.closest<HTMLElement>('.workflow-panel')?.focus({ preventScroll: true })

/**
 * The keys go on in the panel when it opens, and when the button that had them has left with its
 * level. Back in the list they are at the card from which it was left.
 */
export function usePanelFocus(panel: RefObject<HTMLElement | null>, level: string): void {
  const card = useRef<HTMLElement | null>(null)
  useComposerFocusAfter(panel)
  useEffect(() => {
    if (!topLayer()) panel.current?.focus()
  }, [panel])

  useLayoutEffect(() => {
    const { activeElement, body } = document
    const focusedCard = activeElement?.closest<HTMLElement>('.workflow-run')
    if (focusedCard) card.current = focusedCard
    else if (activeElement !== body && activeElement !== panel.current) return
    const next = level === 'list' && card.current?.isConnected ? card.current : panel.current
    next?.focus({ preventScroll: true })
  }, [panel, level])
}
