import type { WorkflowAction, WorkflowRun, WorkflowRunStatus } from '../types/workflows'

/** Of a run's agents, its phases, or the keys of a record in its result. The rest is counted. */
export const MAX_SHOWN_ENTRIES = 1000

export const updateTime = ({ updatedAt }: WorkflowRun): number => Date.parse(updatedAt) || 0

const TERMINAL_RUN_STATUSES: WorkflowRunStatus[] = ['completed', 'failed', 'aborted']

export const isTerminalRun = (status: WorkflowRunStatus): boolean =>
  TERMINAL_RUN_STATUSES.includes(status)

export const canAbortRun = (status: WorkflowRunStatus): boolean =>
  status === 'running' || status === 'paused'

export const canResumeRun = (status: WorkflowRunStatus): boolean =>
  status === 'paused' || status === 'failed' || status === 'pending'

export const isWorkflowActionAllowed = (
  action: WorkflowAction,
  status: WorkflowRunStatus,
): boolean => (action === 'stop' ? canAbortRun(status) : canResumeRun(status))
