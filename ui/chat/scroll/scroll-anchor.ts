/** Within this distance the reader counts as being at the end. */
export const AT_BOTTOM_THRESHOLD = 48

/** The text that streams holds a place like any message, under this id. */
export const LIVE_ANCHOR_ID = 'live'

const THINKING = '::thinking'

/** What a message thought can be many screens long by itself. */
export const thinkingAnchor = (messageId: string) => `${messageId}${THINKING}`

/** Tells the message of an anchor from the part of it that is meant. */
export function splitAnchorId(id: string): [messageId: string, part: string] {
  return id.endsWith(THINKING) ? [id.slice(0, -THINKING.length), THINKING] : [id, '']
}

/** Sent to the scroller before the page moves the view where the reader wants it. */
export const READER_JUMP = 'reader-jump'

/** A reading position that outlives content growing above or below it. */
export type ScrollAnchor =
  | { kind: 'bottom' }
  | {
      kind: 'body'
      id: string
      viewportOffset: number
      distanceFromBottom: number
      /** The way down to the paragraph at the top of the view, for answers of many screens. */
      inside: Step[]
    }
  | { kind: 'fromBottom'; distanceFromBottom: number }

interface Step {
  index: number
  viewportOffset: number
}

const ANCHOR = '[data-scroll-anchor]'
/** What holds text in pieces that keep their order, however wide the window is. */
const HOLDS_PIECES = [
  '.chat-bubble-user, .chat-user, .chat-user-bubble, .chat-user-text',
  '.chat-thinking, .chat-thinking-text',
  '.chat-prose, .markdown, .markdown-part, ul, ol, li, blockquote',
].join()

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
  const top = topOf(scroller)
  const element = firstAnchorBelow(scroller, top)
  if (!element) return { kind: 'fromBottom', distanceFromBottom: distance }
  return {
    kind: 'body',
    // A folded group stands for several messages.
    id: element.dataset.scrollAnchor?.split(' ', 1)[0] ?? '',
    viewportOffset: topOf(element) - top,
    distanceFromBottom: distance,
    inside: stepsInto(element, top),
  }
}

const topOf = (element: Element) => element.getBoundingClientRect().top

/**
 * The rows are searched by halves and only those on screen are looked into: measuring the inside of
 * a row that the browser skips would lay it out.
 */
function firstAnchorBelow(scroller: Element, top: number): HTMLElement | undefined {
  const rows = scroller.querySelector('[data-scroll-rows]')
  if (!rows) return undefined
  for (const row of rowsBelow(rows, top)) {
    const anchors = row.querySelectorAll<HTMLElement>(ANCHOR)
    const found = [...anchors].find((anchor) => isBelow(anchor, top))
    if (found) return found
  }
  return undefined
}

function* rowsBelow(parent: Element, top: number): Generator<Element> {
  const { children } = parent
  for (let index = firstBelow(children, top); index < children.length; index++) {
    const child = children[index]!
    if (child.hasAttribute('data-row-block')) yield* rowsBelow(child, top)
    else yield child
  }
}

const isBelow = (element: Element, top: number) => element.getBoundingClientRect().bottom > top

function firstBelow(elements: HTMLCollection, top: number): number {
  let from = 0
  let to = elements.length
  while (from < to) {
    const middle = (from + to) >> 1
    if (isBelow(elements[middle]!, top)) to = middle
    else from = middle + 1
  }
  return from
}

function stepsInto(anchor: Element, top: number): Step[] {
  const steps: Step[] = []
  for (let element = anchor; topOf(element) < top && element.matches(HOLDS_PIECES); ) {
    const index = firstBelow(element.children, top)
    const next = element.children[index]
    if (!next) break
    steps.push({ index, viewportOffset: topOf(next) - top })
    element = next
  }
  return steps
}

function findAnchor(scroller: Element, id: string): HTMLElement | null {
  return scroller.querySelector(`[data-scroll-anchor~="${CSS.escape(id)}"]`)
}

export const holdsAnchor = (scroller: Element, anchor: ScrollAnchor) =>
  anchor.kind === 'body' && findAnchor(scroller, anchor.id) !== null

export function restoreAnchor(scroller: Element, anchor: ScrollAnchor): void {
  if (anchor.kind === 'bottom') {
    scrollToEnd(scroller)
    return
  }
  let element: Element | null = anchor.kind === 'body' ? findAnchor(scroller, anchor.id) : null
  if (anchor.kind !== 'body' || !element) {
    scroller.scrollTop += distanceFromBottom(scroller) - anchor.distanceFromBottom
    return
  }
  let { viewportOffset } = anchor
  for (const step of anchor.inside) {
    const next: Element | undefined = element.children[step.index]
    if (!next) break
    element = next
    viewportOffset = step.viewportOffset
  }
  const { top, height } = element.getBoundingClientRect()
  // What was folded meanwhile, or is shorter now, is still what the reader was at.
  const wanted = viewportOffset + height > 0 ? viewportOffset : 0
  scroller.scrollTop += top - topOf(scroller) - wanted
}
