import { type RefCallback, useCallback, useLayoutEffect, useRef, useState } from 'react'
import { useFrameState } from '../../store/frame-state'
import { settingOf } from '../../store/settings/setting'
import type { ChatMessage } from '../types'
import {
  AT_BOTTOM_THRESHOLD,
  captureAnchor,
  isAtBottom,
  LIVE_ANCHOR_ID,
  READER_JUMP,
  restoreAnchor,
  type ScrollAnchor,
} from './scroll-anchor'

const NO_SESSION = '__none__'
/** With these the reader takes over. */
const READER_EVENTS = ['wheel', 'touchmove', 'pointerdown', 'keydown', READER_JUMP]

/** Lives as long as the page: each session's place is found again whenever it is shown. */
const positions = new Map<string, ScrollAnchor>()

export function readingPlace(sessionId: string | null | undefined): string | undefined {
  const position = positions.get(sessionId ?? NO_SESSION)
  return position?.kind === 'body' ? position.id : undefined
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
    messages: [] as ChatMessage[],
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
  const notePlace = useCallback(
    (element: Element) => {
      const isScrollable = element.scrollHeight - element.clientHeight > AT_BOTTOM_THRESHOLD
      if (last.sessionKey !== null && isScrollable) {
        positions.set(last.sessionKey, captureAnchor(element))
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
      const observer = new ResizeObserver(() => {
        if (!last.isActive || last.mustRestore) return
        if (last.goal) restoreAnchor(element, last.goal)
        notePlace(element)
      })
      observer.observe(content)
      return () => observer.disconnect()
    },
    [last, notePlace],
  )

  useLayoutEffect(() => {
    const added = messages.slice(last.messages.length)
    const hasMoreMessages = added.length > 0
    const hasOtherMessages = messages !== last.messages
    const grew = hasMoreMessages || streamSize > last.streamSize || bottomPad > last.bottomPad
    const becameActive = active && !last.isActive
    Object.assign(last, { messages, streamSize, bottomPad })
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
    const stored = positions.get(sessionKey)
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

    const wasSent = hasMoreMessages && messages.at(-1)?.role === 'user'
    if (autoScroll && (wasSent || (grew && last.isAtBottom))) {
      goTo(scroller, { kind: 'bottom' })
      return
    }
    if (grew) last.goal = null
    // Rows may have folded or changed their height around the reader.
    if (hasOtherMessages && stored && stored.kind !== 'bottom') {
      restoreAnchor(scroller, committedPlace(stored, added))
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
    request,
    scroller,
    sessionKey,
    streamSize,
  ])

  return {
    scrollerRef,
    contentRef,
    scroller,
    handleScroll: () => {
      if (scroller && !last.mustRestore) notePlace(scroller)
    },
    isAtBottom: atBottom,
    scrollToBottom: () => {
      if (scroller) goTo(scroller, { kind: 'bottom' })
    },
  }
}

/** Whoever read the streamed text reads on in the message that it has become. */
function committedPlace(anchor: ScrollAnchor, added: ChatMessage[]): ScrollAnchor {
  if (anchor.kind !== 'body' || anchor.id !== LIVE_ANCHOR_ID) return anchor
  const answer = added.find(({ role, content }) => role === 'assistant' && content.trim() !== '')
  return answer ? { ...anchor, id: answer.id } : anchor
}
