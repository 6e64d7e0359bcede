import type { WorkflowAgentStatus, WorkflowRun } from '../../../shared/types/workflows'
import { isTerminalRun } from '../../../shared/workflows/run-rules'

export type RunRef = Pick<WorkflowRun, 'workspaceId' | 'runId'>

/** Two projects may have runs of the same id. */
export const runKey = ({ workspaceId, runId }: RunRef): string => `${workspaceId} ${runId}`

export const filterRunsBySession = (runs: WorkflowRun[], sessionId: string | null) =>
  runs.filter((run) => !sessionId || run.sessionId === sessionId)

export const filterRunsByWorkspace = (runs: WorkflowRun[], workspaceId: string | null) =>
  runs.filter((run) => !workspaceId || run.workspaceId === workspaceId)

/** Also those that are too many to be listed; with a phase, only its agents. */
export function agentCounts({ agents, moreAgents = [], status }: WorkflowRun, phase?: string) {
  const counts = { queued: 0, running: 0, done: 0, error: 0, skipped: 0 }
  let total = 0
  const add = (agent: { phase?: string; status: WorkflowAgentStatus }, count: number) => {
    if (phase !== undefined && agent.phase !== phase) return
    counts[agent.status] += count
    total += count
  }
  for (const agent of agents) add(agent, 1)
  for (const tally of moreAgents) add(tally, tally.count)
  const done = counts.done + counts.skipped
  return {
    done,
    // A run that was cut short leaves its agents as they were.
    running: isTerminalRun(status) ? 0 : counts.running,
    total,
    percent: total > 0 ? Math.round((done * 100) / total) : 0,
  }
}
