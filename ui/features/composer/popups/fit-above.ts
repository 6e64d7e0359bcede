const MARGIN_PX = 8

/** As a ref of what opens upwards: its style sheet learns how much room there is in sight. */
export function fitAbove(popup: HTMLElement | null): void {
  if (!popup) return
  // A view that scrolls cuts off what lies above it.
  let view = popup.parentElement
  while (view && getComputedStyle(view).overflowY === 'visible') view = view.parentElement
  const top = view?.getBoundingClientRect().top ?? 0
  const { bottom } = popup.getBoundingClientRect()
  popup.style.setProperty('--room', `${bottom - top - MARGIN_PX}px`)
}
