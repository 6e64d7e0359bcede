/*
 * Keeps a list of subagent tasks for each agent by folding its events into that list one after
 * another. One function works out the next list from the old one and an event; the other
 * subscribes to the agents, stores each result and hands back the lookup. A list is dropped when
 * its agent is no longer running or has moved to another session. The WeakMaps hold no agent
 * alive, so an entry can go with its manager.
 */
import { replaceVellAsyncRuns } from '../../shared/agent/subagent-async-runs'
import { asRecord } from '../../shared/agent/subagent-tasks'
import {
  applySubagentToolEvent,
  isSubagentTool,
  type SubagentToolEvent,
} from '../../shared/agent/subagent-tool-calls'
import {
  setsWidget,
  tasksFromVellAsyncWidget,
  VELL_ASYNC_WIDGET_KEY,
} from '../../shared/agent/subagent-widgets'
import type { AgentEvent } from '../../shared/types/agent'
import type { SubagentTask } from '../../shared/types/workflows'
import type { VellRpcManager } from '../agent/run/process-manager'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

/**
 * An event type that isn't listed gives no phase, and the tasks then stay as they are.
 */
const TOOL_PHASES = new Map<unknown, SubagentToolEvent['phase']>([
  ['tool_execution_start', 'start'],
  ['tool_execution_update', 'update'],
  ['tool_execution_end', 'end'],
])

function tasksAfter(tasks: SubagentTask[], event: AgentEvent): SubagentTask[] {
  if (setsWidget(event, VELL_ASYNC_WIDGET_KEY)) {
    // Without a snapshot the known tasks stay, whereas an empty one still replaces the async runs.
    const snapshot = tasksFromVellAsyncWidget(event.widgetLines)
    return snapshot ? replaceVellAsyncRuns(tasks, snapshot) : tasks
  }
  const phase = TOOL_PHASES.get(event.type)
  if (!phase || typeof event.toolName !== 'string' || !isSubagentTool(event.toolName)) return tasks
  return applySubagentToolEvent(tasks, {
    toolCallId: String(event.toolCallId ?? ''),
    args: event.args,
    details: asRecord(event.partialResult ?? event.result)?.details,
    phase,
    isError: event.isError === true,
    source: 'vell-subagents',
  })
}

/**
 * Vell can't be asked for its subagents, and the page hears the shown session only. So what each
 * agent reports is kept here for the user's return. Answers the function that looks it up.
 */
export function followVellSubagents(
  workspaceManager: WorkspaceManager,
): (manager: VellRpcManager) => SubagentTask[] {
  const kept = new WeakMap<VellRpcManager, SubagentTask[]>()
  const sessionIds = new WeakMap<VellRpcManager, string>()
  const tasksOf = (manager: VellRpcManager) => kept.get(manager) ?? []
  workspaceManager.onVellManager((manager) => {
    // Reading the old list and storing the new one happen in one synchronous step, so no event can
    // come between them.
    manager.on('event', (event) => kept.set(manager, tasksAfter(tasksOf(manager), event)))
    manager.on('status-change', (status) => {
      if (status !== 'running') kept.delete(manager)
    })
  })
  // After a fork the same agent works in another session.
  workspaceManager.onSessionRuntime(({ runtimeId, sessionId }) => {
    const manager = workspaceManager.getSessionManager(runtimeId)
    // Without a session id the stored one is kept, so the next comparison is with the last known
    // session.
    if (!manager || !sessionId) return
    // For the first session there is nothing stored, so the id is compared with itself and the
    // list stays. A change from 's1' to 's2' drops it.
    if ((sessionIds.get(manager) ?? sessionId) !== sessionId) kept.delete(manager)
    sessionIds.set(manager, sessionId)
  })
  return tasksOf
}
