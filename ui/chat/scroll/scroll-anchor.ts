/** Within this distance the reader counts as being at the end. */
export const AT_BOTTOM_THRESHOLD = 48

/** The text that streams holds a place like any message, under this id. */
export const LIVE_ANCHOR_ID = 'live'

/** Sent to the scroller before the page moves the view where the reader wants it. */
export const READER_JUMP = 'reader-jump'

/** A reading position that outlives content growing above or below it. */
export type ScrollAnchor =
  | { kind: 'bottom' }
  | { kind: 'body'; id: string; viewportOffset: number; distanceFromBottom: number }
  | { kind: 'fromBottom'; distanceFromBottom: number }

const ANCHOR = '[data-scroll-anchor]'

function distanceFromBottom(scroller: Element): number {
  return scroller.scrollHeight - scroller.clientHeight - scroller.scrollTop
}

export const isAtBottom = (scroller: Element) => distanceFromBottom(scroller) <= AT_BOTTOM_THRESHOLD

function scrollToEnd(scroller: Element): void {
  scroller.scrollTop = scroller.scrollHeight
}

export function captureAnchor(scroller: Element): ScrollAnchor {
  const distance = distanceFromBottom(scroller)
  if (distance <= AT_BOTTOM_THRESHOLD) return { kind: 'bottom' }
  const top = scroller.getBoundingClientRect().top
  const element = firstAnchorBelow(scroller, top)
  if (!element) return { kind: 'fromBottom', distanceFromBottom: distance }
  return {
    kind: 'body',
    id: element.dataset.scrollAnchor ?? '',
    viewportOffset: element.getBoundingClientRect().top - top,
    distanceFromBottom: distance,
  }
}

/**
 * The rows are searched by halves and only those on screen are looked into: measuring the inside of
 * a row that the browser skips would lay it out.
 */
function firstAnchorBelow(scroller: Element, top: number): HTMLElement | undefined {
  const rows = scroller.querySelector('[data-scroll-rows]')?.children
  if (!rows) return undefined
  const isBelow = (element: Element) => element.getBoundingClientRect().bottom > top
  let from = 0
  let to = rows.length
  while (from < to) {
    const middle = (from + to) >> 1
    if (isBelow(rows[middle]!)) to = middle
    else from = middle + 1
  }
  for (const row of Array.from(rows).slice(from)) {
    const anchors = [...row.querySelectorAll<HTMLElement>(ANCHOR)]
    const found = anchors.find(isBelow)
    if (found) return found
  }
  return undefined
}

function findAnchor(scroller: Element, id: string): HTMLElement | null {
  return scroller.querySelector(`[data-scroll-anchor="${CSS.escape(id)}"]`)
}

export function restoreAnchor(scroller: Element, anchor: ScrollAnchor): void {
  if (anchor.kind === 'bottom') {
    scrollToEnd(scroller)
    return
  }
  const element = anchor.kind === 'body' ? findAnchor(scroller, anchor.id) : null
  if (anchor.kind === 'body' && element) {
    const offset = element.getBoundingClientRect().top - scroller.getBoundingClientRect().top
    scroller.scrollTop += offset - anchor.viewportOffset
  } else {
    scroller.scrollTop += distanceFromBottom(scroller) - anchor.distanceFromBottom
  }
}
