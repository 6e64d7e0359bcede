import './chain.css'
import { Circle, CircleCheck, LoaderCircle } from 'lucide-react'
import type { TeamTaskStatus } from '../../../../shared/teams/task-status'
import type { TextKey } from '../../../i18n'

export const CHAIN_STATUS_LABEL_KEYS: Record<TeamTaskStatus, TextKey> = {
  pending: 'team.active.chain.status.pending',
  in_progress: 'team.active.chain.status.inProgress',
  completed: 'team.active.chain.status.completed',
  stopped: 'team.dashboard.state.stopped',
}

export const CHAIN_STATUS_TEXT_CLASSES: Record<TeamTaskStatus, string> = {
  pending: 'task-pending',
  in_progress: 'task-in-progress',
  completed: 'task-completed',
  stopped: 'task-pending',
}

/** The label beside it says the same. */
export function TeamChainStatusIcon({ status }: { status: TeamTaskStatus }) {
  const className = `task-status-icon ${CHAIN_STATUS_TEXT_CLASSES[status]}`
  if (status === 'in_progress') return <LoaderCircle className={`${className} spinning`} />
  return status === 'completed' ? (
    <CircleCheck className={className} />
  ) : (
    <Circle className={className} />
  )
}
