import { type Conversation, notePlace, placeIn } from './reading-places'
import { restUnderPointer } from './rest-under-pointer'
import {
  AT_BOTTOM_THRESHOLD,
  captureAnchor,
  holdsAnchor,
  isAtBottom,
  READER_JUMP,
  restoreAnchor,
  type ScrollAnchor,
} from './scroll-anchor'

/** What is drawn, as far as it moves the view. */
export interface Drawing {
  isVisible: boolean
  session: string
  shown: Conversation
  streamSize: number
  /** Grows with every wish to see the end. */
  endRequests: number
  bottomPad: number
  autoScroll: boolean
}

/** With these the reader takes over. */
const READER_EVENTS = [
  'wheel',
  'touchmove',
  'pointerdown',
  'click',
  'keydown',
  'focusin',
  READER_JUMP,
]
const END: ScrollAnchor = { kind: 'bottom' }

/** Follows a reply that is watched, leaves a reader alone, and gives each session its place back. */
export function createScrollKeeper(first: Drawing, tellAtEnd: (isAtEnd: boolean) => void) {
  let scroller: HTMLElement | null = null
  let pointer: ReturnType<typeof restUnderPointer> | null = null
  let drawn: Drawing = {
    ...first,
    isVisible: false,
    shown: { messages: [], streamingContent: '' },
    streamSize: 0,
  }
  /** The last one that was seen, which a hidden chat may have left since. */
  let session: string | null = null
  let endRequests = first.endRequests
  let isAtEnd = true
  let size = ''
  let mustReturn = false
  let mustShowEnd = false
  /** Where the view belongs until the reader moves it, while rows still find their height. */
  let goal: ScrollAnchor | null = null

  function noteEnd(view: HTMLElement): void {
    isAtEnd = isAtBottom(view)
    tellAtEnd(isAtEnd)
  }

  function goTo(view: HTMLElement, anchor: ScrollAnchor): void {
    goal = anchor
    // Until the scroll event comes, a redraw would go back to the old place.
    if (anchor === END && session !== null) notePlace(session, END, drawn.shown)
    restoreAnchor(view, anchor)
    noteEnd(view)
  }

  function noteView(): void {
    // A new size moves the view before the observer can set it right; no reader did.
    if (!scroller || mustReturn || sizeOf(scroller) !== size) return
    const isScrollable = scroller.scrollHeight - scroller.clientHeight > AT_BOTTOM_THRESHOLD
    // A place that is still being found again must not be taken for another.
    if (session !== null && isScrollable && goal?.kind !== 'body') {
      notePlace(session, captureAnchor(scroller), drawn.shown)
    }
    noteEnd(scroller)
  }

  function showEnd(): void {
    if (scroller) goTo(scroller, END)
  }

  return {
    noteView,
    showEnd,

    attach(view: HTMLElement): () => void {
      scroller = view
      size = sizeOf(view)
      pointer = restUnderPointer(view, showEnd)
      const release = () => {
        goal = null
      }
      for (const type of READER_EVENTS) view.addEventListener(type, release, { passive: true })
      return () => {
        scroller = null
        pointer?.stop()
        for (const type of READER_EVENTS) view.removeEventListener(type, release)
      }
    },

    /** Takes the element inside the scroller that grows with the conversation. */
    watchSize(content: HTMLElement): () => void {
      let width = content.clientWidth
      const observer = new ResizeObserver((resized) => {
        const isBrokenAnew = content.clientWidth !== width
        width = content.clientWidth
        if (scroller) size = sizeOf(scroller)
        if (!scroller || !drawn.isVisible || mustReturn) return
        // All lines above break elsewhere now.
        if (isBrokenAnew && session) goal ??= placeIn(session, drawn.shown) ?? null
        // What takes height from the view takes it at its lower edge, where the end is read.
        const coversEnd = isAtEnd && resized.some(({ target }) => target === scroller)
        const place = goal ?? (coversEnd ? END : null)
        if (place) restoreAnchor(scroller, place)
        noteView()
      })
      observer.observe(content)
      if (content.parentElement) observer.observe(content.parentElement)
      return () => observer.disconnect()
    },

    follow(next: Drawing): void {
      const before = drawn
      drawn = next
      if (!scroller || !next.isVisible) return

      mustShowEnd ||= next.endRequests !== endRequests
      mustReturn ||= next.session !== session
      endRequests = next.endRequests
      session = next.session
      const { messages } = next.shown
      const place = placeIn(session, next.shown)
      if (mustReturn || mustShowEnd || !before.isVisible) {
        goTo(scroller, (!mustShowEnd && place) || END)
        // Until the first messages arrive there is no place to return to.
        if (mustReturn && messages.length === 0) return
        mustReturn = false
        mustShowEnd = false
        return
      }

      const hasGrown = isLonger(before, next)
      if (next.autoScroll && (hasNewPrompt(before, next) || (hasGrown && isAtEnd))) {
        if (!pointer?.rests()) goTo(scroller, END)
        return
      }
      const isRedrawn = messages !== before.shown.messages
      if (place && (isRedrawn || goal) && holdsAnchor(scroller, place)) {
        // Rows may have folded or changed their height around the reader.
        restoreAnchor(scroller, place)
        // Too little may be left below the place to reach it.
        if (goal || isAtBottom(scroller)) goal = place
      } else if (hasGrown) {
        goal = null
      }
      noteEnd(scroller)
    },
  }
}

const sizeOf = ({ clientWidth, clientHeight }: Element) => `${clientWidth} ${clientHeight}`

const isLonger = (before: Drawing, next: Drawing) =>
  next.shown.messages.length > before.shown.messages.length ||
  next.streamSize > before.streamSize ||
  next.bottomPad > before.bottomPad

/** A quick answer may be drawn together with its prompt. */
function hasNewPrompt({ shown: { messages: before } }: Drawing, { shown: { messages } }: Drawing) {
  return (
    messages[before.length - 1]?.id === before.at(-1)?.id &&
    messages.slice(before.length).some(({ role }) => role === 'user')
  )
}
