import './log.css'
import { X } from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { Spinning, StreamingBubble } from '../../../chat/live/streaming-bubble'
import { groupToolMessages } from '../../../chat/model/group-messages'
import { prepareChatMessages } from '../../../chat/model/prepare-messages'
import { ChatRows } from '../../../chat/rows/chat-rows'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import type { ChatMessage } from '../../../model/messages/types'
import { useAppStore } from '../../../store'
import type { TeamTranscriptSelection } from '../../../store/agent/teams'
import {
  CHAIN_STATUS_LABEL_KEYS,
  CHAIN_STATUS_TEXT_CLASSES,
  TeamChainStatusIcon,
  taskStatusOf,
} from '../chain/task-status'
import { useStickToEnd } from './use-stick-to-end'
import { type TeamTranscriptView, useTeammateTranscript } from './use-teammate-transcript'

/** The work of one teammate as a chat to read. */
export function TeamMemberPanel({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation()
  const selection = useAppStore((state) => state.teamTranscriptSelection)
  if (selection) {
    const key = JSON.stringify([selection.runtimeId, selection.memberName])
    return <TeammateLog key={key} selection={selection} onClose={onClose} />
  }
  return (
    <Panel onClose={onClose} header={<h2>{t('chat.teamTranscript.title')}</h2>}>
      <Note>{t('chat.teamTranscript.unavailable')}</Note>
    </Panel>
  )
}

function Panel({
  header,
  onClose,
  children,
}: {
  header: ReactNode
  onClose: () => void
  children: ReactNode
}) {
  const { t } = useTranslation()
  return (
    <section className="teammate-log" aria-label={t('chat.teamTranscript.title')}>
      <header>
        <IconButton title={t('chat.teamTranscript.close')} onClick={onClose}>
          <X />
        </IconButton>
        {header}
      </header>
      {children}
    </section>
  )
}

const Note = ({ children }: { children: ReactNode }) => (
  <div role="status" className="teammate-log-note muted">
    {children}
  </div>
)

function TeammateLog({
  selection,
  onClose,
}: {
  selection: TeamTranscriptSelection
  onClose: () => void
}) {
  const { t } = useTranslation()
  const { runtimeId, memberName, subject } = selection
  const team = useAppStore((state) => state.activeTeams[runtimeId])
  const member = team?.members.find(({ name }) => name === memberName)
  const status = taskStatusOf(member, selection.status)
  const roleName = member?.roleName ?? selection.roleName
  const hasSession = !member || member.sessionFile !== null
  const { view, live } = useTeammateTranscript({
    ...{ runtimeId, memberName, hasSession },
    isWorking: status === 'in_progress',
    isAlive: member?.status === 'running',
  })
  const { scroller, content, onScroll } = useStickToEnd()

  return (
    <Panel
      onClose={onClose}
      header={
        <>
          <TeamChainStatusIcon status={status} />
          <h2 className="truncate">{roleName || memberName}</h2>
          {roleName && roleName !== memberName && (
            <span className="mono small muted truncate">{memberName}</span>
          )}
          <span className="truncate small teammate-log-subject" title={subject}>
            {subject}
          </span>
          <span className={`small ${CHAIN_STATUS_TEXT_CLASSES[status]}`}>
            {t(CHAIN_STATUS_LABEL_KEYS[status])}
          </span>
        </>
      }
    >
      <div ref={scroller} className="teammate-log-body" onScroll={onScroll}>
        <div ref={content}>
          {hasSession ? (
            <>
              <TeamTranscriptBody view={view} isWriting={live !== null} />
              {live && <StreamingBubble {...live} />}
            </>
          ) : (
            <Note>
              <Spinning>{t('chat.teamTranscript.waiting')}</Spinning>
            </Note>
          )}
        </div>
      </div>
    </Panel>
  )
}

function TeamTranscriptBody({ view, isWriting }: { view: TeamTranscriptView; isWriting: boolean }) {
  const { t } = useTranslation()
  switch (view.kind) {
    case 'loading':
      return (
        <Note>
          <Spinning>{t('chat.teamTranscript.loading')}</Spinning>
        </Note>
      )
    case 'unavailable':
      return <Note>{t('chat.teamTranscript.unavailable')}</Note>
    case 'messages':
      return (
        <>
          {view.refreshFailed && (
            <p role="status" className="notice warning small">
              {t('chat.teamTranscript.refreshFailed')}
            </p>
          )}
          <TeamTranscriptMessages messages={view.messages} isWriting={isWriting} />
        </>
      )
  }
}

function TeamTranscriptMessages({
  messages,
  isWriting,
}: {
  messages: ChatMessage[]
  isWriting: boolean
}) {
  const { t } = useTranslation()
  const items = useMemo(() => groupToolMessages(prepareChatMessages(messages), t), [messages, t])
  if (items.length === 0) return isWriting ? null : <Note>{t('chat.teamTranscript.empty')}</Note>
  return <ChatRows items={items} />
}
