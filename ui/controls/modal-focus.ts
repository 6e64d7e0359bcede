import { type KeyboardEvent, type RefObject, useEffect } from 'react'
import { leaveFocusToComposer } from './composer-focus'
import { afterTyping } from './typing'

const FOCUSABLE = 'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled'

/** What gets the focus when the last layer closes: mostly what had it before the first opened. */
let outside: Element | null = null
const lastInside = new WeakMap<Element, HTMLElement>()

/** The layer that the user deals with: later ones lie above earlier ones. */
export const topLayer = (): HTMLElement | undefined =>
  shownLayers('[aria-modal="true"], .context-menu').at(-1)

const shownLayers = (selector: string): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(selector)].filter((layer) => layer.checkVisibility())

/** Behind an open layer, which keeps the focus, the element gets it afterwards. */
export function focusBehindLayers(element: HTMLElement): void {
  if (topLayer()?.matches('[aria-modal="true"]')) outside = element
  else element.focus()
}

const stopInside = (layer: Element) =>
  lastInside.get(layer) ?? layer.querySelector<HTMLElement>('[data-autofocus]') ?? layer

function focusTopLayer(): void {
  const layer = topLayer()
  const target = layer ? stopInside(layer) : outside
  if (target instanceof HTMLElement) target.focus({ preventScroll: true })
}

/** To what had it before a menu, unless a dialog has opened over that meanwhile. */
export function returnFocusFromMenu(element: HTMLElement): void {
  const dialog = shownLayers('[aria-modal="true"]').at(-1)
  const target = dialog && !dialog.contains(element) ? stopInside(dialog) : element
  if (target instanceof HTMLElement) target.focus({ preventScroll: true })
}

/**
 * Keeps the focus in an element with `aria-modal` and a `tabIndex` while it is shown. It starts at
 * what is marked `data-autofocus`, else at the layer itself, so that a key meant for something else
 * answers nothing. A layer that is hidden and shown again has it where it was. One that opened
 * `unasked` leaves the focus to somebody who types.
 */
export function useModalFocus(
  layer: RefObject<HTMLElement | null>,
  { isShown = true, unasked = false } = {},
): void {
  useEffect(() => {
    const element = layer.current
    if (!isShown || !element) return
    const remember = ({ target }: FocusEvent) => lastInside.set(element, target as HTMLElement)
    element.addEventListener('focusin', remember)
    const before = document.activeElement
    if (!before?.closest('[aria-modal="true"]')) outside ??= before
    const takeFocus = () => {
      if (topLayer() === element && !element.contains(document.activeElement)) focusTopLayer()
    }
    const stopWaiting = unasked ? afterTyping(takeFocus) : takeFocus()
    return () => {
      stopWaiting?.()
      element.removeEventListener('focusin', remember)
      const { activeElement, body } = document
      // Whoever took the focus meanwhile keeps it.
      if (activeElement === body || element.contains(activeElement)) focusTopLayer()
      if (topLayer()) return
      const opener = outside
      outside = null
      // A button may be inert until it has heard the answer.
      if (opener?.matches(':disabled')) requestAnimationFrame(() => returnFocusTo(opener))
      // What had it is gone, like a menu that the layer has closed.
      else leaveFocusToComposer()
    }
  }, [layer, isShown, unasked])
}

function returnFocusTo(opener: Element): void {
  const isFree = document.activeElement === document.body && !topLayer()
  if (isFree && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  leaveFocusToComposer()
}

/** Tab goes round inside the layer that it is pressed in. */
export function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || event.defaultPrevented) return
  const layer = event.currentTarget
  const stops = [...layer.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && element.checkVisibility(),
  )
  const [edge, other] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  const { activeElement } = document
  if (activeElement !== edge && !(event.shiftKey && activeElement === layer)) return
  event.preventDefault()
  other?.focus()
}
