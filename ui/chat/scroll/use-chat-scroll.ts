import { type RefCallback, useCallback, useLayoutEffect, useState } from 'react'
import type { ChatMessage } from '../../model/messages/types'
import { useFrameState } from '../../store/frame-state'
import { settingOf } from '../../store/settings/setting'
import { placeIn } from './reading-places'
import { splitAnchorId } from './scroll-anchor'
import { createScrollKeeper, type Drawing } from './scroll-keeper'

const NO_SESSION = '__none__'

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

export function useChatScroll(isVisible: boolean, bottomPad: number): ChatScroll {
  const drawing = useDrawing(isVisible, bottomPad)
  const [scroller, setScroller] = useState<HTMLElement | null>(null)
  const [isAtBottom, setIsAtBottom] = useState(true)
  const [keeper] = useState(() => createScrollKeeper(drawing, setIsAtBottom))

  useLayoutEffect(() => keeper.follow(drawing))

  const scrollerRef = useCallback(
    (element: HTMLElement | null) => {
      setScroller(element)
      return element ? keeper.attach(element) : undefined
    },
    [keeper],
  )
  const contentRef = useCallback(
    (content: HTMLElement | null) => (content ? keeper.watchSize(content) : undefined),
    [keeper],
  )
  return {
    scrollerRef,
    contentRef,
    scroller,
    handleScroll: keeper.noteView,
    isAtBottom,
    scrollToBottom: keeper.showEnd,
  }
}

function useDrawing(isVisible: boolean, bottomPad: number): Drawing {
  const autoScroll = useFrameState((state) => settingOf(state, 'autoScroll'))
  const session = useFrameState((state) => state.sessionState?.sessionId ?? NO_SESSION)
  const messages = useFrameState((state) => state.messages)
  const endRequests = useFrameState((state) => state.chatScrollBottomNonce)
  const streamingContent = useFrameState((state) => state.streamingContent)
  const provider = useFrameState((state) => state.sessionState?.model?.provider)
  const streamSize = useFrameState(
    (state) =>
      state.streamingContent.length +
      state.streamingThinking.length +
      state.streamingToolCalls.size,
  )
  return {
    isVisible,
    session,
    shown: { messages, streamingContent, provider },
    streamSize,
    endRequests,
    bottomPad,
    autoScroll,
  }
}
