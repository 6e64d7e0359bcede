import { asRecord, asText, normalizeSubagentStatus } from '../../shared/agent/subagent-tasks'
import {
  setsWidget,
  tasksFromVellAsyncWidget,
  VELL_ASYNC_WIDGET_KEY,
} from '../../shared/agent/subagent-widgets'
import type { AgentEvent } from '../../shared/types/agent'
import type { VellRpcManager } from '../agent/run/process-manager'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

/** Whether an agent has subagents at work, by what it has said. The page hears the shown one only. */
export class RunningSubagents {
  private readonly isRunningById = new Map<string, boolean>()
  private hasAsyncRun = false

  get any(): boolean {
    return this.hasAsyncRun || [...this.isRunningById.values()].includes(true)
  }

  observe(event: AgentEvent): void {
    if (setsWidget(event, VELL_ASYNC_WIDGET_KEY)) {
      // The extension takes its widget away when it has no run left to show.
      const rows = tasksFromVellAsyncWidget(event.widgetLines) ?? []
      this.hasAsyncRun = rows.some(({ status }) => status === 'running')
    } else if (event.type === 'subagent_lifecycle') {
      const { id, status } = reportOf(event.payload)
      if (id && status) this.isRunningById.set(id, status === 'running')
    } else if (event.type === 'subagent_progress') {
      const { id, status } = reportOf(asRecord(event.payload)?.progress)
      // Progress that comes late revives nobody.
      if (id && this.isRunningById.get(id) !== false) {
        this.isRunningById.set(id, (status ?? 'running') === 'running')
      }
    }
  }
}

function reportOf(value: unknown) {
  const report = asRecord(value)
  return { id: asText(report?.id), status: normalizeSubagentStatus(report?.status) }
}

/** An agent looks idle while its subagents work in the background; stopping it would end them. */
export function keepAgentsWithSubagents(workspaceManager: WorkspaceManager): void {
  const subagentsOf = new WeakMap<VellRpcManager, RunningSubagents>()
  workspaceManager.onVellManager((manager) => {
    const beginAnew = () => subagentsOf.set(manager, new RunningSubagents())
    beginAnew()
    manager.on('event', (event) => subagentsOf.get(manager)?.observe(event))
    manager.on('status-change', (status) => {
      if (status !== 'running') beginAnew()
    })
  })
  workspaceManager.keepRuntimes((runtimeId) => {
    const manager = workspaceManager.getSessionManager(runtimeId)
    return manager !== null && subagentsOf.get(manager)?.any === true
  })
}
