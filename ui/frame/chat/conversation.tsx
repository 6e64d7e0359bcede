import { ChevronDown } from 'lucide-react'
import { memo, useEffect, useMemo } from 'react'
import { useShowThinking } from '../../chat/bubbles/bubble-settings'
import { NextStepsBar } from '../../chat/cards/next-steps-bar'
import { Spinning, StreamingBubble } from '../../chat/live/streaming-bubble'
import { groupToolMessages } from '../../chat/model/group-messages'
import { isSameModel, modelOfTurn } from '../../chat/model/model-heads'
import { latestNextSteps } from '../../chat/model/next-steps'
import { prepareChatMessages } from '../../chat/model/prepare-messages'
import { ChatRows } from '../../chat/rows/chat-rows'
import { readingPlace, useChatScroll } from '../../chat/scroll/use-chat-scroll'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import { useFrameState } from '../../store/frame-state'
import { retryPrompt } from '../../store/prompts/send-again'

export function Conversation({
  isVisible,
  bottomPad,
  columnClass,
  onScroller,
}: {
  isVisible: boolean
  bottomPad: number
  columnClass: string
  onScroller: (scroller: HTMLElement | null) => void
}) {
  const { t } = useTranslation()
  const { scrollerRef, contentRef, scroller, handleScroll, isAtBottom, scrollToBottom } =
    useChatScroll(isVisible, bottomPad)
  const isLoading = useFrameState(
    ({ messages, isStreaming }) => messages.length === 0 && !isStreaming,
  )

  useEffect(() => {
    onScroller(scroller)
    return () => onScroller(null)
  }, [scroller, onScroller])

  return (
    <>
      <h1 className="visually-hidden">{t('sidebar.nav.chat')}</h1>
      <div
        ref={scrollerRef}
        className="chat-scroller"
        style={{ scrollPaddingBottom: bottomPad }}
        onScroll={handleScroll}
      >
        {isLoading ? (
          <Loading />
        ) : (
          <div
            ref={contentRef}
            data-scroll-rows
            className={`chat-rows ${columnClass}`}
            style={{ paddingBottom: bottomPad }}
          >
            <CommittedRows />
            <TurnEnd />
          </div>
        )}
      </div>
      {!isAtBottom && !isLoading && (
        <div className="chat-to-bottom" style={{ bottom: bottomPad }}>
          <IconButton
            title={t('chat.scrollToBottom')}
            onClick={() => {
              scrollToBottom()
              useAppStore.getState().requestComposerFocus()
            }}
          >
            <ChevronDown />
          </IconButton>
        </div>
      )}
    </>
  )
}

function Loading() {
  const { t } = useTranslation()
  const isRunning = useAppStore((state) => state.vellStatus === 'running')
  return (
    <div role="status" className="chat-loading">
      <Spinning>{t(isRunning ? 'chat.loadingSession' : 'chat.startingAgent')}</Spinning>
    </div>
  )
}

const retry = (messageId: string) => void retryPrompt(useAppStore.getState, messageId)

/** Apart from the live turn, whose every frame must not reach them. */
const CommittedRows = memo(function CommittedRows() {
  const { t } = useTranslation()
  const messages = useFrameState((state) => state.messages)
  const isStreaming = useFrameState((state) => state.isStreaming)
  const sessionId = useFrameState((state) => state.sessionState?.sessionId)
  const items = useMemo(
    () => groupToolMessages(prepareChatMessages(messages), t, isStreaming),
    [messages, t, isStreaming],
  )
  return <ChatRows items={items} startAt={readingPlace(sessionId, messages)} onRetry={retry} />
})

const TurnEnd = memo(function TurnEnd() {
  const isStreaming = useFrameState((state) => state.isStreaming)
  return isStreaming ? <LiveTurn /> : <SuggestedSteps />
})

function LiveTurn() {
  const content = useFrameState((state) => state.streamingContent)
  const thinking = useFrameState((state) => state.streamingThinking)
  const toolCalls = useFrameState((state) => state.streamingToolCalls)
  const isThinkingOn = useShowThinking()
  const goesOn = useFrameState(({ messages, sessionState }) => {
    const { provider, id } = sessionState?.model ?? {}
    return (
      id !== undefined && isSameModel(modelOfTurn(messages, isThinkingOn), { provider, model: id })
    )
  })
  return (
    <StreamingBubble
      content={content}
      thinking={thinking}
      toolCalls={toolCalls}
      hideModelHeader={goesOn}
    />
  )
}

function SuggestedSteps() {
  const messages = useFrameState((state) => state.messages)
  const steps = useMemo(() => latestNextSteps(messages), [messages])
  return (
    <div className="chat-turn-end">
      <NextStepsBar steps={steps} />
    </div>
  )
}
