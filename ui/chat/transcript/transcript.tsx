import './transcript.css'
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from '../../i18n'
import type { ChatMessage } from '../../model/messages/types'
import { Spinning } from '../live/streaming-bubble'
import { groupToolMessages } from '../model/group-messages'
import { prepareChatMessages } from '../model/prepare-messages'
import { ChatRows } from '../rows/chat-rows'
import { useStickToEnd } from '../scroll/use-stick-to-end'

// The work of another agent, a teammate or a subagent, to be read beside the chat.

const FOLLOW_WITHIN_PX = 24

export function TranscriptPanel({
  label,
  header,
  children,
}: {
  label: string
  header: ReactNode
  children: ReactNode
}) {
  return (
    <section className="transcript" aria-label={label}>
      <header>{header}</header>
      {children}
    </section>
  )
}

export function TranscriptScroller({ children }: { children: ReactNode }) {
  const { scroller, content, onScroll } = useStickToEnd(FOLLOW_WITHIN_PX)
  return (
    <div ref={scroller} className="transcript-body" onScroll={onScroll}>
      <div ref={content}>{children}</div>
    </div>
  )
}

export const TranscriptNote = ({ children }: { children: ReactNode }) => (
  <div role="status" className="transcript-note muted">
    {children}
  </div>
)

export const WaitingNote = ({ children }: { children: ReactNode }) => (
  <TranscriptNote>
    <Spinning>{children}</Spinning>
  </TranscriptNote>
)

export const RefreshFailedNote = ({ children }: { children: ReactNode }) => (
  <p role="status" className="notice warning small transcript-stale">
    {children}
  </p>
)

export function TranscriptMessages({
  messages,
  whenEmpty = null,
}: {
  messages: ChatMessage[]
  whenEmpty?: ReactNode
}) {
  const { t } = useTranslation()
  const items = useMemo(() => groupToolMessages(prepareChatMessages(messages), t), [messages, t])
  return items.length === 0 ? whenEmpty : <ChatRows items={items} />
}
