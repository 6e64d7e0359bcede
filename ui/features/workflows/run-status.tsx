/*
 * Shows how a run stands, as an icon, a colour class and a translated word, with the run's name
 * between them. One table maps each status to its icon and tone, and both the icon and the word
 * take their class from it, so the two cannot differ in colour.
 */
import { Check, Circle, CircleX, LoaderCircle, type LucideIcon } from 'lucide-react'
import type { WorkflowRun, WorkflowRunStatus } from '../../../shared/types/workflows'
import { type Translate, useTranslation } from '../../i18n'

/**
 * The Record type makes the compiler ask for an entry when a status is added. An empty tone leaves
 * the base class alone.
 */
const LOOKS: Record<WorkflowRunStatus, { Icon: LucideIcon; tone: string }> = {
  pending: { Icon: Circle, tone: '' },
  running: { Icon: LoaderCircle, tone: 'workflow-accent' },
  paused: { Icon: Circle, tone: 'warning' },
  completed: { Icon: Check, tone: 'success' },
  failed: { Icon: CircleX, tone: 'error' },
  aborted: { Icon: CircleX, tone: 'error' },
  unknown: { Icon: Circle, tone: '' },
}

const statusClass = (status: WorkflowRunStatus) => `workflow-tone ${LOOKS[status].tone}`

/**
 * An aborted run has its word under another translation key than the other statuses.
 */
const statusLabel = (status: WorkflowRunStatus, t: Translate) =>
  t(status === 'aborted' ? 'workflows.status.aborted' : `missionControl.workflowStatus.${status}`)

function RunStatus({ status }: { status: WorkflowRunStatus }) {
  // The capital letter matters: JSX would take a lowercase name for an HTML tag.
  const { Icon } = LOOKS[status]
  return <Icon className={`${statusClass(status)}${status === 'running' ? ' spinning' : ''}`} />
}

/** A run's name between its status as an icon and in words. */
export function RunTitle({ run: { status, workflowName } }: { run: WorkflowRun }) {
  const { t } = useTranslation()
  return (
    <span className="workflow-line">
      <RunStatus status={status} />
      <strong className="truncate" title={workflowName}>
        {workflowName}
      </strong>
      <span className={`workflow-status ${statusClass(status)}`}>{statusLabel(status, t)}</span>
    </span>
  )
}
