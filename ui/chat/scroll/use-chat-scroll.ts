import { type RefCallback, useCallback, useLayoutEffect, useRef, useState } from 'react'
import { useFrameState } from '../../store/frame-state'
import { settingOf } from '../../store/settings/setting'
import type { ChatMessage } from '../types'
import { type Conversation, notePlace, placeIn } from './reading-places'
import {
  AT_BOTTOM_THRESHOLD,
  captureAnchor,
  holdsAnchor,
  isAtBottom,
  READER_JUMP,
  restoreAnchor,
  type ScrollAnchor,
  splitAnchorId,
} from './scroll-anchor'

const NO_SESSION = '__none__'
/** With these the reader takes over. */
const READER_EVENTS = ['wheel', 'touchmove', 'pointerdown', 'keydown', 'focusin', READER_JUMP]

/** The message at which the reader left the session. */
export function readingPlace(
  sessionId: string | null | undefined,
  messages: ChatMessage[],
): string | undefined {
  const place = placeIn(sessionId ?? NO_SESSION, { messages, streamingContent: '' })
  return place?.kind === 'body' ? splitAnchorId(place.id)[0] : undefined
}

export interface ChatScroll {
  scrollerRef: RefCallback<HTMLElement>
  /** For the element inside the scroller that grows with the conversation. */
  contentRef: RefCallback<HTMLElement>
  scroller: HTMLElement | null
  handleScroll: () => void
  isAtBottom: boolean
  scrollToBottom: () => void
}

/** Follows a reply that is watched, leaves a reader alone, and gives each session its place back. */
export function useChatScroll(active: boolean, bottomPad: number): ChatScroll {
  const autoScroll = useFrameState((state) => settingOf(state, 'autoScroll'))
  const sessionKey = useFrameState((state) => state.sessionState?.sessionId ?? NO_SESSION)
  const messages = useFrameState((state) => state.messages)
  const request = useFrameState((state) => state.chatScrollBottomNonce)
  const streamingContent = useFrameState((state) => state.streamingContent)
  const provider = useFrameState((state) => state.sessionState?.model?.provider)
  const streamSize = useFrameState(
    (state) =>
      state.streamingContent.length +
      state.streamingThinking.length +
      state.streamingToolCalls.size,
  )
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [atBottom, setAtBottom] = useState(true)
  const last = useRef({
    sessionKey: null as string | null,
    request,
    shown: { messages: [], streamingContent: '' } as Conversation,
    streamSize: 0,
    bottomPad,
    isActive: false,
    isAtBottom: true,
    mustRestore: false,
    mustShowEnd: false,
    /** Where the view belongs until the reader moves it, while rows still find their height. */
    goal: null as ScrollAnchor | null,
  }).current

  const noteBottom = useCallback(
    (element: Element) => {
      last.isAtBottom = isAtBottom(element)
      setAtBottom(last.isAtBottom)
    },
    [last],
  )
  const noteView = useCallback(
    (element: Element) => {
      const isScrollable = element.scrollHeight - element.clientHeight > AT_BOTTOM_THRESHOLD
      // A place that is still being found again must not be taken for another.
      if (last.sessionKey !== null && isScrollable && last.goal?.kind !== 'body') {
        notePlace(last.sessionKey, captureAnchor(element), last.shown)
      }
      noteBottom(element)
    },
    [last, noteBottom],
  )
  const goTo = useCallback(
    (element: Element, anchor: ScrollAnchor) => {
      last.goal = anchor
      restoreAnchor(element, anchor)
      noteBottom(element)
    },
    [last, noteBottom],
  )

  const scrollerRef = useCallback(
    (element: HTMLElement | null) => {
      setScroller(element)
      if (!element) return
      const release = () => {
        last.goal = null
      }
      for (const type of READER_EVENTS) element.addEventListener(type, release, { passive: true })
      return () => {
        setScroller(null)
        for (const type of READER_EVENTS) element.removeEventListener(type, release)
      }
    },
    [last],
  )

  const contentRef = useCallback(
    (content: HTMLElement | null) => {
      const element = content?.parentElement
      if (!content || !element) return
      let width = content.clientWidth
      const observer = new ResizeObserver((resized) => {
        const isBrokenAnew = content.clientWidth !== width
        width = content.clientWidth
        if (!last.isActive || last.mustRestore) return
        // All lines above break elsewhere now.
        if (isBrokenAnew && last.sessionKey) {
          last.goal ??= placeIn(last.sessionKey, last.shown) ?? null
        }
        // What takes height from the view takes it at its lower edge, where the end is read.
        const coversEnd = last.isAtBottom && resized.some(({ target }) => target === element)
        if (last.goal) restoreAnchor(element, last.goal)
        else if (coversEnd) restoreAnchor(element, { kind: 'bottom' })
        noteView(element)
      })
      observer.observe(content)
      observer.observe(element)
      return () => observer.disconnect()
    },
    [last, noteView],
  )

  useLayoutEffect(() => {
    const before = last.shown.messages
    const hasMoreMessages = messages.length > before.length
    const hasOtherMessages = messages !== before
    // A quick answer may be drawn together with its prompt.
    const wasSent =
      messages[before.length - 1]?.id === before.at(-1)?.id &&
      messages.slice(before.length).some(({ role }) => role === 'user')
    const shown = { messages, streamingContent, provider }
    const grew = hasMoreMessages || streamSize > last.streamSize || bottomPad > last.bottomPad
    const becameActive = active && !last.isActive
    Object.assign(last, { shown, streamSize, bottomPad })
    if (!scroller || !active) {
      last.isActive = active
      return
    }
    last.isActive = true

    if (request !== last.request) {
      last.request = request
      last.mustShowEnd = true
    }
    if (sessionKey !== last.sessionKey) {
      last.sessionKey = sessionKey
      last.mustRestore = true
    }
    const stored = placeIn(sessionKey, shown)
    if (last.mustRestore || becameActive || last.mustShowEnd) {
      const returns = (last.mustRestore || becameActive) && !last.mustShowEnd
      goTo(scroller, (returns && stored) || { kind: 'bottom' })
      // Until the first messages arrive there is no place to return to.
      if (!last.mustRestore || messages.length > 0) {
        last.mustRestore = false
        last.mustShowEnd = false
      }
      return
    }

    if (autoScroll && (wasSent || (grew && last.isAtBottom))) {
      goTo(scroller, { kind: 'bottom' })
      return
    }
    if (stored && (hasOtherMessages || last.goal) && holdsAnchor(scroller, stored)) {
      // Rows may have folded or changed their height around the reader.
      restoreAnchor(scroller, stored)
      // Too little may be left below the place to reach it.
      if (last.goal || isAtBottom(scroller)) last.goal = stored
    } else if (grew) {
      last.goal = null
    }
    noteBottom(scroller)
  }, [
    active,
    autoScroll,
    bottomPad,
    goTo,
    last,
    messages,
    noteBottom,
    provider,
    request,
    scroller,
    sessionKey,
    streamingContent,
    streamSize,
  ])

  return {
    scrollerRef,
    contentRef,
    scroller,
    handleScroll: () => {
      if (scroller && !last.mustRestore) noteView(scroller)
    },
    isAtBottom: atBottom,
    scrollToBottom: () => {
      if (scroller) goTo(scroller, { kind: 'bottom' })
    },
  }
}
