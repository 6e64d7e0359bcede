import { promptRefusal } from '../../shared/prompts/prompt-outcome'
import type { AgentRpcResponse } from '../../shared/types/agent'
import type { WorkflowRun } from '../../shared/types/workflows'
import type { VellRpcManager } from '../agent/run/process-manager'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

const RESUMES_RUN = /^\s*\/workflows\s+resume\s+(\S+)/i

export interface WorkflowServices {
  workspaceManager: WorkspaceManager
  runOwners: RunOwners
}

interface AgentProcess {
  startedAt: number
  /** By the id of the run. */
  resumedAt: Map<string, number>
}

/**
 * Which agent works on a run. A process goes on with it when its tab has moved to another session,
 * and a second one may have opened the run's session since.
 */
export class RunOwners {
  private readonly processes = new WeakMap<VellRpcManager, AgentProcess>()

  constructor(private readonly workspaceManager: WorkspaceManager) {
    workspaceManager.onVellManager((agent) => {
      const beginAnew = () => {
        this.processes.set(agent, { startedAt: Date.now(), resumedAt: new Map() })
      }
      beginAnew()
      agent.on('status-change', (status) => {
        if (status === 'starting') beginAnew()
      })
      agent.on('prompt-sent', (message: string, reply: Promise<AgentRpcResponse>) => {
        const runId = RESUMES_RUN.exec(message)?.[1]
        if (!runId) return
        const { resumedAt } = this.processes.get(agent)!
        const note = () => resumedAt.set(runId, Date.now())
        reply.then((answer) => promptRefusal(answer) || note()).catch(() => {})
      })
    })
  }

  /** Null when no agent of the workspace that is alive has had to do with it. */
  find(
    workspaceId: string,
    run: Pick<WorkflowRun, 'runId' | 'sessionId' | 'startedAt'>,
  ): VellRpcManager | null {
    let owner: VellRpcManager | null = null
    let ownedSince = -1
    for (const { runtimeId, status } of this.workspaceManager.getSessionRuntimes(workspaceId)) {
      const agent = this.workspaceManager.getSessionManager(runtimeId)
      if (!agent || status !== 'running') continue
      const { startedAt, resumedAt } = this.processes.get(agent)!
      const isOfSession = run.sessionId !== undefined && agent.sessionIds.has(run.sessionId)
      // A process that is younger than the run can't have begun it.
      const begunAt = startedAt <= Date.parse(run.startedAt) ? startedAt : 0
      const since = resumedAt.get(run.runId) ?? (isOfSession ? begunAt : -1)
      if (since > ownedSince) [owner, ownedSince] = [agent, since]
    }
    return owner
  }
}
