import type { WorkflowRun } from '../../../shared/types/workflows'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { updateTime } from '../../../shared/workflows/run-rules'

const RECENT_RUNS = 8

/** The shown one first. One that has stopped stays for as long as it has an outcome to tell. */
export function liveRuntimes(
  runtimes: Record<string, SessionRuntimeInfo>,
  activeId: string | null,
): SessionRuntimeInfo[] {
  const rank = ({ runtimeId }: SessionRuntimeInfo) => (runtimeId === activeId ? 0 : 1)
  return Object.values(runtimes)
    .filter(({ status, activity }) => status !== 'stopped' || activity)
    .sort((a, b) => rank(a) - rank(b))
}

export function recentRuns(runs: WorkflowRun[]): WorkflowRun[] {
  return runs.toSorted((a, b) => updateTime(b) - updateTime(a)).slice(0, RECENT_RUNS)
}

export function attentionCount(runtimes: SessionRuntimeInfo[], runs: WorkflowRun[]): number {
  const sessions = runtimes.filter(
    ({ activity, status }) =>
      activity === 'needs-approval' || activity === 'failed' || status === 'error',
  )
  const waiting = runs.filter(({ status }) => status === 'paused' || status === 'failed')
  return sessions.length + waiting.length
}

export function runtimeState({ activity, status }: SessionRuntimeInfo) {
  if (activity === 'needs-approval') return 'needsApproval'
  if (activity === 'working' || status === 'starting') return 'working'
  if (activity === 'failed' || status === 'error') return 'failed'
  if (activity === 'completed') return 'completed'
  return status === 'running' ? 'idle' : 'stopped'
}
