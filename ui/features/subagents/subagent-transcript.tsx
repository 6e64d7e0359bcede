import { ArrowLeft } from 'lucide-react'
import { memo } from 'react'
import type { InspectTranscriptLine, SubagentTask } from '../../../shared/types/workflows'
import {
  RefreshFailedNote,
  TranscriptMessages,
  TranscriptNote,
  TranscriptPanel,
  TranscriptScroller,
  WaitingNote,
} from '../../chat/transcript/transcript'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import { toolResultText } from '../../model/messages/agent-message'
import { useAppStore } from '../../store'
import { SubagentStatusIcon } from './subagent-task-row'
import { useSubagentTranscript } from './use-subagent-transcript'

export function SubagentTranscript({ task }: { task: SubagentTask }) {
  const { t } = useTranslation()
  const select = useAppStore((state) => state.selectSubagentTask)
  return (
    <TranscriptPanel
      label={t('chat.subagentPanel.title')}
      header={
        <>
          <IconButton title={t('chat.subagentPanel.back')} onClick={() => select(null)}>
            <ArrowLeft />
          </IconButton>
          <SubagentStatusIcon status={task.status} />
          <h2 className="truncate">{task.agent}</h2>
          <span className="truncate small muted transcript-subject" title={task.label}>
            {task.label}
          </span>
        </>
      }
    >
      <TranscriptScroller key={JSON.stringify([task.id, task.transcriptRef])}>
        <TranscriptBody task={task} />
      </TranscriptScroller>
    </TranscriptPanel>
  )
}

function TranscriptBody({ task }: { task: SubagentTask }) {
  const { t } = useTranslation()
  const view = useSubagentTranscript(task)
  switch (view.kind) {
    case 'loading':
      return <WaitingNote>{t('chat.subagentPanel.loading')}</WaitingNote>
    case 'unavailable':
      return (
        <TranscriptNote>
          {task.transcriptRef.kind === 'none'
            ? t('chat.subagentPanel.liveViewUnavailable')
            : t('chat.subagentPanel.transcriptUnavailable')}
        </TranscriptNote>
      )
    case 'progress':
      return <ProgressCard task={task} />
    default:
      return (
        <>
          {view.refreshFailed && (
            <RefreshFailedNote>{t('chat.subagentPanel.refreshFailed')}</RefreshFailedNote>
          )}
          {view.kind === 'messages' ? (
            <TranscriptMessages messages={view.messages} />
          ) : (
            <TranscriptLines lines={view.lines} finalOutput={view.finalOutput} />
          )}
        </>
      )
  }
}

const TranscriptLines = memo(function TranscriptLines({
  lines,
  finalOutput,
}: {
  lines: InspectTranscriptLine[]
  finalOutput: string | undefined
}) {
  const { t } = useTranslation()
  return (
    <div className="subagent-lines">
      {lines.map((line, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other identity
        <InspectLine key={place} {...line} />
      ))}
      {finalOutput && (
        <div className="card">
          <h3>{t('chat.subagentPanel.finalOutput')}</h3>
          <p className="subagent-text">{toolResultText(finalOutput)}</p>
        </div>
      )}
    </div>
  )
})

const InspectLine = memo(function InspectLine(line: InspectTranscriptLine) {
  const { role, kind, name, isError } = line
  const text = toolResultText(line.text)
  if (kind === 'text') {
    return <p className={`subagent-text${role === 'user' ? '' : ' subagent-said'}`}>{text}</p>
  }
  return (
    <p className={`mono small truncate ${isError ? 'subagent-error' : 'muted'}`} title={text}>
      {name ? `${name}: ${text}` : text}
    </p>
  )
})

/** All there is to see of a subagent whose session file is named only at its end. */
function ProgressCard({ task: { currentTool, recentOutput } }: { task: SubagentTask }) {
  const { t } = useTranslation()
  return (
    <div className="card subagent-lines">
      {currentTool && <p className="mono small truncate">{currentTool}</p>}
      {recentOutput && (
        <pre className="subagent-text subagent-said">{toolResultText(recentOutput.join('\n'))}</pre>
      )}
      <p className="small muted">{t('chat.subagentPanel.progressOnly')}</p>
    </div>
  )
}
