const MARGIN_PX = 8

/** As a ref of what opens upwards: its style sheet learns how much room the window leaves it. */
export function fitAbove(popup: HTMLElement | null): void {
  if (!popup) return
  const { bottom } = popup.getBoundingClientRect()
  popup.style.setProperty('--room', `${bottom - MARGIN_PX}px`)
}
