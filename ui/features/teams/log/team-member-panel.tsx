import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { taskStatusOf } from '../../../../shared/teams/task-status'
import { StreamingBubble } from '../../../chat/live/streaming-bubble'
import {
  RefreshFailedNote,
  TranscriptMessages,
  TranscriptNote,
  TranscriptPanel,
  TranscriptScroller,
  WaitingNote,
} from '../../../chat/transcript/transcript'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'
import { useAppStore } from '../../../store'
import type { TeamTranscriptSelection } from '../../../store/agent/teams'
import {
  CHAIN_STATUS_LABEL_KEYS,
  CHAIN_STATUS_TEXT_CLASSES,
  TeamChainStatusIcon,
} from '../chain/task-status'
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
      <TranscriptNote>{t('chat.teamTranscript.unavailable')}</TranscriptNote>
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
    <TranscriptPanel
      label={t('chat.teamTranscript.title')}
      header={
        <>
          <IconButton title={t('chat.teamTranscript.close')} onClick={onClose}>
            <X />
          </IconButton>
          {header}
        </>
      }
    >
      {children}
    </TranscriptPanel>
  )
}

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
          <span className="truncate small transcript-subject" title={subject}>
            {subject}
          </span>
          <span className={`small ${CHAIN_STATUS_TEXT_CLASSES[status]}`}>
            {t(CHAIN_STATUS_LABEL_KEYS[status])}
          </span>
        </>
      }
    >
      <TranscriptScroller>
        {hasSession ? (
          <>
            <TeamTranscriptBody view={view} isWriting={live !== null} />
            {live && <StreamingBubble {...live} />}
          </>
        ) : (
          <WaitingNote>{t('chat.teamTranscript.waiting')}</WaitingNote>
        )}
      </TranscriptScroller>
    </Panel>
  )
}

function TeamTranscriptBody({ view, isWriting }: { view: TeamTranscriptView; isWriting: boolean }) {
  const { t } = useTranslation()
  switch (view.kind) {
    case 'loading':
      return <WaitingNote>{t('chat.teamTranscript.loading')}</WaitingNote>
    case 'unavailable':
      return <TranscriptNote>{t('chat.teamTranscript.unavailable')}</TranscriptNote>
    case 'messages':
      return (
        <>
          {view.refreshFailed && (
            <RefreshFailedNote>{t('chat.teamTranscript.refreshFailed')}</RefreshFailedNote>
          )}
          <TranscriptMessages
            messages={view.messages}
            whenEmpty={
              !isWriting && <TranscriptNote>{t('chat.teamTranscript.empty')}</TranscriptNote>
            }
          />
        </>
      )
  }
}
