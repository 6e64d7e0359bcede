import { READER_JUMP } from '../scroll/scroll-anchor'

const MAX_CORRECTIONS = 5

/** Puts a match that isn't wholly in view into the middle. */
export function scrollMatchIntoView(container: Element, match: Range, corrections = 0): void {
  // Its text is gone, as when a group was folded over it.
  if (match.collapsed) return
  const box = match.getBoundingClientRect()
  const view = container.getBoundingClientRect()
  // What the search bar and the composer cover is no more seen than what lies outside.
  const { scrollPaddingTop, scrollPaddingBottom } = getComputedStyle(container)
  const top = view.top + (Number.parseFloat(scrollPaddingTop) || 0)
  const bottom = view.bottom - (Number.parseFloat(scrollPaddingBottom) || 0)
  if (box.top >= top && box.bottom <= bottom) return
  container.dispatchEvent(new Event(READER_JUMP))
  container.scrollTop += box.top - view.top - view.height / 2 + box.height / 2
  // Rows find their true height only once they come into view, which may push the match away.
  if (corrections < MAX_CORRECTIONS) {
    requestAnimationFrame(() => scrollMatchIntoView(container, match, corrections + 1))
  }
}
