import './chain.css'
import { Circle, CircleCheck, LoaderCircle } from 'lucide-react'
import type { TeamChainTask, TeamMember } from '../../../../shared/types/teams'
import type { TextKey } from '../../../i18n'

type Status = TeamChainTask['status'] | 'stopped'

/** The file of a task still says "in progress" when its teammate has ended in the middle of it. */
export function taskStatusOf(
  owner: TeamMember | undefined,
  filed: TeamChainTask['status'],
): Status {
  const isAlive = owner?.status === 'running' || owner?.status === 'starting'
  return filed === 'in_progress' && !isAlive ? 'stopped' : filed
}

export const CHAIN_STATUS_LABEL_KEYS: Record<Status, TextKey> = {
  pending: 'team.active.chain.status.pending',
  in_progress: 'team.active.chain.status.inProgress',
  completed: 'team.active.chain.status.completed',
  stopped: 'team.dashboard.state.stopped',
}

export const CHAIN_STATUS_TEXT_CLASSES: Record<Status, string> = {
  pending: 'task-pending',
  in_progress: 'task-in-progress',
  completed: 'task-completed',
  stopped: 'task-pending',
}

/** The label beside it says the same. */
export function TeamChainStatusIcon({ status }: { status: Status }) {
  const className = `task-status-icon ${CHAIN_STATUS_TEXT_CLASSES[status]}`
  if (status === 'in_progress') return <LoaderCircle className={`${className} spinning`} />
  return status === 'completed' ? (
    <CircleCheck className={className} />
  ) : (
    <Circle className={className} />
  )
}
