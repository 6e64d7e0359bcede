import type { AskUserRequest, PendingPromptCounts } from '../../../shared/types/agent'
import type { VellRpcManager } from '../../agent/run/process-manager'
import type { WorkspaceManager } from '../workspace-manager'

type Workspaces = Pick<
  WorkspaceManager,
  'getSessionRuntimeForPath' | 'getSessionManager' | 'onVellManager' | 'workspaceIdFor'
>

/**
 * Agents ask some questions through files. Here they count as what the agent's session waits for,
 * and go with the agent.
 */
export class QuestionOwners {
  private readonly agents = new Map<string, VellRpcManager>()

  constructor(
    private readonly workspaces: Workspaces,
    dismiss: (id: string) => void,
  ) {
    workspaces.onVellManager((manager) =>
      manager.on('status-change', (status) => {
        if (status === 'running') return
        for (const [id, agent] of this.agents) if (agent === manager) dismiss(id)
      }),
    )
  }

  follow(requests: AskUserRequest[]): void {
    for (const { id, sessionFile } of requests) {
      const agent = sessionFile && !this.agents.has(id) ? this.agentOf(sessionFile) : null
      if (!agent) continue
      this.agents.set(id, agent)
      agent.emit('asks-user', id)
    }
    for (const [id, agent] of this.agents) {
      if (requests.some((request) => request.id === id)) continue
      this.agents.delete(id)
      agent.emit('dialog-answered', id)
    }
  }

  counts(): PendingPromptCounts {
    const counts: PendingPromptCounts = {}
    for (const agent of this.agents.values()) {
      const workspaceId = this.workspaces.workspaceIdFor(agent)
      if (workspaceId !== null) counts[workspaceId] = (counts[workspaceId] ?? 0) + 1
    }
    return counts
  }

  private agentOf(sessionFile: string): VellRpcManager | null {
    const runtime = this.workspaces.getSessionRuntimeForPath(sessionFile)
    return runtime && this.workspaces.getSessionManager(runtime.runtimeId)
  }
}
