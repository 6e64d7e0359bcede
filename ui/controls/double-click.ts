import type { MouseEvent as ReactMouseEvent } from 'react'
import { topLayer } from './modal-focus'

/** What a click on any part of it is for. */
const CONTROL = 'button, a, label, [role="button"], [role="option"], [role="treeitem"]'

/**
 * Many people double-click out of habit. What the first click has brought under the pointer, be it
 * the next question or another row, isn't meant by the second one.
 */
export function endDoubleClickWhereItBegan(): void {
  let first: Element | null = null
  const hitBy = ({ target }: Event) => {
    const hit = target as Element
    return hit.closest(CONTROL) ?? hit
  }

  window.addEventListener(
    'mousedown',
    (event) => {
      const hit = hitBy(event)
      // Further quick clicks are on purpose, as on the crosses of several tabs; but no question is
      // answered that fast.
      const begins = event.detail < 2 || (event.detail > 2 && !topLayer())
      if (begins) first = hit
      // Else the keys would go there: a space presses the button, and words are lost.
      else if (hit !== first && first?.matches(CONTROL)) event.preventDefault()
    },
    { capture: true },
  )
  const endElsewhere = (event: MouseEvent) => {
    if (event.detail < 2 || hitBy(event) === first) return
    event.preventDefault()
    event.stopPropagation()
  }
  window.addEventListener('click', endElsewhere, { capture: true })
  window.addEventListener('dblclick', endElsewhere, { capture: true })
}

/**
 * For a button that removes its row. The next row takes that place, and the second click of a double
 * click would remove it too.
 */
export const unlessDoubled =
  (act: () => void) =>
  ({ detail }: ReactMouseEvent): void => {
    if (detail !== 2) act()
  }
