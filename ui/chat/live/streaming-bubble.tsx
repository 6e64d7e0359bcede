import './live.css'
import { Bot, Brain, LoaderCircle } from 'lucide-react'
import { type ReactNode, useLayoutEffect, useMemo, useRef } from 'react'
import { useTranslation } from '../../i18n'
import { splitClaudeCliMarkers } from '../../model/messages/claude-cli-markers'
import { useAppStore } from '../../store'
import type { StreamingToolCalls } from '../../store/shown/live-turn'
import { useShowThinking } from '../bubbles/bubble-settings'
import { WithAvatar } from '../bubbles/with-avatar'
import { MarkdownRenderer } from '../markdown/markdown-renderer'
import { mayBeNextStepsCall } from '../model/next-steps'
import { type ToolCallStatus, toolCallLabel, toolLabel } from '../model/tool-vocabulary'
import { LIVE_ANCHOR_ID } from '../scroll/scroll-anchor'
import { useStickToEnd } from '../scroll/use-stick-to-end'
import { toolCallStatus } from '../tools/call-status'
import { CallStatusWord } from '../tools/call-status-word'
import { toolCallIconFor } from '../tools/tool-icon'
import { placeCaret } from './caret'
import { KeepMarking } from './keep-marking'

/** Whoever is nearer to the end follows it. */
const FOLLOW_THINKING_WITHIN_PX = 49
/** Nobody follows more at once. */
const MAX_SHOWN_CALLS = 100

/** The turn that runs: what streams in, and the tools at work. */
export function StreamingBubble({
  content,
  thinking,
  toolCalls,
  hideModelHeader,
}: {
  content: string
  thinking: string
  toolCalls: StreamingToolCalls
  /** The turn shows the model already. */
  hideModelHeader?: boolean
}) {
  const { t } = useTranslation()
  const provider = useAppStore((state) => state.sessionState?.model?.provider)
  const isThinkingOn = useShowThinking()
  const text = useMemo(() => splitClaudeCliMarkers(content, provider, true), [content, provider])
  const calls = useMemo(
    () =>
      [...toolCalls]
        .slice(-MAX_SHOWN_CALLS)
        .filter(([, { name, args }]) => !mayBeNextStepsCall({ name, arguments: args })),
    [toolCalls],
  )
  const showsThinking = thinking !== '' && isThinkingOn
  const isWaiting =
    !text.content && !showsThinking && calls.length === 0 && text.toolCalls.length === 0

  return (
    <div className={`chat-bubble chat-live${isWaiting ? ' chat-live-waiting' : ''}`}>
      <WithAvatar avatar={<Bot className="pulsing" />}>
        {/* Where the finished message names its model. */}
        {(isWaiting || !hideModelHeader) && (
          <div className="chat-live-head">
            {isWaiting && (
              <Spinning>{t(thinking ? 'common.thinking' : 'chat.waitingForResponse')}</Spinning>
            )}
          </div>
        )}
        {showsThinking && <LiveThinking thinking={thinking} />}
        {calls.map(([id, { name, isExecuting, isError }]) => (
          <LiveCall
            key={id}
            toolName={name}
            label={toolLabel(name, t)}
            status={isExecuting ? 'running' : isError ? 'error' : 'done'}
          />
        ))}
        {text.toolCalls.map((call) => (
          <LiveCall
            key={call.id}
            toolName={call.name}
            label={toolCallLabel(call.name, call.arguments, t)}
            status={call.result === undefined ? undefined : toolCallStatus(call)}
          />
        ))}
        {text.content && <LiveText content={text.content} />}
      </WithAvatar>
    </div>
  )
}

function LiveText({ content }: { content: string }) {
  const text = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the caret follows each new piece of text
  useLayoutEffect(() => (text.current ? placeCaret(text.current) : undefined), [content])
  return (
    <KeepMarking text={text}>
      <div ref={text} className="chat-prose" data-scroll-anchor={LIVE_ANCHOR_ID}>
        <MarkdownRenderer content={content} isGrowing />
      </div>
    </KeepMarking>
  )
}

function LiveCall({
  toolName,
  label,
  status,
}: {
  toolName: string
  label: string
  status: ToolCallStatus | undefined
}) {
  const Icon = status === 'running' ? LoaderCircle : toolCallIconFor(toolName)
  return (
    <div className={`chat-live-call${status === 'error' ? ' chat-live-call-failed' : ''}`}>
      <Icon className={status === 'running' ? 'spinning' : ''} />
      <span className="truncate">{label}</span>
      <CallStatusWord status={status} />
    </div>
  )
}

function LiveThinking({ thinking }: { thinking: string }) {
  const { t } = useTranslation()
  const { scroller, content, onScroll } = useStickToEnd(FOLLOW_THINKING_WITHIN_PX)
  return (
    <div className="chat-live-thinking">
      <div className="chat-live-thinking-head">
        <Brain />
        <LoaderCircle className="spinning" />
        {t('common.thinking')}
      </div>
      <div ref={scroller} className="chat-thinking-text" onScroll={onScroll}>
        <div ref={content}>
          <MarkdownRenderer content={thinking} />
        </div>
      </div>
    </div>
  )
}

export function Spinning({ children }: { children: ReactNode }) {
  return (
    <div className="chat-spinning">
      <LoaderCircle className="spinning" />
      {children}
    </div>
  )
}
