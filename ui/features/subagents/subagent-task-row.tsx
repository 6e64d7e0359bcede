import './subagent-task-row.css'
import { CircleCheck, CircleX, LoaderCircle } from 'lucide-react'
import { memo } from 'react'
import type { SubagentStatus, SubagentTask } from '../../../shared/types/workflows'
import { MoreItems } from '../../controls/more-items'
import { useTranslation } from '../../i18n'
import { formatSubagentDuration, formatSubagentTokens } from './format'

const MAX_ROWS = 500

const ICONS = { running: LoaderCircle, failed: CircleX, stopped: CircleX, done: CircleCheck }

export function SubagentStatusIcon({ status }: { status: SubagentStatus }) {
  const { t } = useTranslation()
  const Icon = ICONS[status]
  return (
    <Icon
      role="img"
      aria-label={t(`chat.subagentPanel.status.${status}`)}
      className={`subagent-status subagent-status-${status}${status === 'running' ? ' spinning' : ''}`}
    />
  )
}

/** The newest of them; a report may name any number. */
export function SubagentTaskRows({
  tasks,
  onSelect,
}: {
  tasks: SubagentTask[]
  onSelect?: (taskId: string) => void
}) {
  return (
    <>
      <ul className="subagent-rows">
        {tasks.slice(-MAX_ROWS).map((task) => (
          <li key={task.id}>
            <SubagentTaskRow task={task} onSelect={onSelect} />
          </li>
        ))}
      </ul>
      <MoreItems count={tasks.length - MAX_ROWS} />
    </>
  )
}

/** One subagent's work; a button when it can be selected. */
const SubagentTaskRow = memo(function SubagentTaskRow({
  task,
  onSelect,
}: {
  task: SubagentTask
  onSelect?: (taskId: string) => void
}) {
  const { id, status, agent, label, currentTool, toolCount, tokens, durationMs } = task
  const detail = currentTool || label
  const statistics = [
    toolCount ? `${toolCount}t` : '',
    formatSubagentTokens(tokens ?? 0),
    formatSubagentDuration(durationMs ?? 0),
  ].filter(Boolean)
  const content = (
    <>
      <SubagentStatusIcon status={status} />
      <span className="subagent-name truncate">{agent}</span>
      <span className={`subagent-detail truncate${currentTool ? ' mono' : ''}`} title={detail}>
        {detail && `· ${detail}`}
      </span>
      {statistics.length > 0 && (
        <span className="subagent-statistics">{statistics.join(' · ')}</span>
      )}
    </>
  )
  const className = `subagent-row${status === 'running' ? ' subagent-row-running' : ''}`
  return onSelect ? (
    <button type="button" className={className} onClick={() => onSelect(id)}>
      {content}
    </button>
  ) : (
    <div className={className}>{content}</div>
  )
})
