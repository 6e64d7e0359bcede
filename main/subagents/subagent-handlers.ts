/*
 * Answers the page's requests for the subagents of a session and for the transcript of one of
 * them. Registration first sets up the watching of agents' events and then the two handlers. Each
 * handler checks its arguments and looks up the agent shown at that moment; if that isn't the one
 * asked about, the answer is unsupported or unavailable. A qor engine is asked for its list on the
 * spot, while for others the list gathered from events is used.
 */
import { tasksFromQorSubagents } from '../../shared/agent/subagent-tasks'
import type { SubagentList } from '../../shared/types/workflows'
import type { VellRpcManager } from '../agent/run/process-manager'
import { check, isString } from '../base/arguments'
import { handle } from '../base/handle'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { keepAgentsWithSubagents } from './running-subagents'
import { fetchSubagentTranscript, parseTranscriptRef } from './transcripts'
import { followVellSubagents } from './vell-subagents'

const UNSUPPORTED: SubagentList = { supported: false, tasks: [] }

async function listQorSubagents(manager: VellRpcManager): Promise<SubagentList> {
  // A rejected command and an unsuccessful reply both end as unsupported, so the page gets a list
  // in either case.
  const reply = await manager.sendCommand({ type: 'get_subagents' }).catch(() => null)
  return reply?.success
    ? { supported: true, tasks: tasksFromQorSubagents(reply.data) }
    : UNSUPPORTED
}

export function registerSubagentHandlers({
  workspaceManager,
}: {
  workspaceManager: WorkspaceManager
}): void {
  /** The user may have gone on to another session since the page asked. */
  function shownAgent(runtimeId: string): VellRpcManager | null {
    const manager = workspaceManager.getActiveVellManager()
    return manager && workspaceManager.runtimeIdFor(manager) === runtimeId ? manager : null
  }

  keepAgentsWithSubagents(workspaceManager)
  // Started at registration, not at the first request, because events that passed before then
  // couldn't be gathered afterwards.
  const vellSubagentsOf = followVellSubagents(workspaceManager)

  handle('subagent:list', (runtimeId) => {
    check(isString(runtimeId), 'runtimeId must be a string')
    const manager = shownAgent(runtimeId)
    if (!manager) return UNSUPPORTED
    if (manager.getEngineKind() === 'qor') return listQorSubagents(manager)
    // The flag stays false even when the list holds tasks, so it doesn't tell whether the list is
    // empty.
    return { supported: false, tasks: vellSubagentsOf(manager) }
  })
  handle('subagent:get-transcript', (runtimeId, given, cursor) => {
    // Null for a malformed reference, which the check refuses just as it does a cursor of -1 or
    // 1.5.
    const ref = parseTranscriptRef(given)
    check(
      isString(runtimeId) && ref && Number.isInteger(cursor) && cursor >= 0,
      'A runtime id, a transcript ref and a non-negative integer cursor are required',
    )
    const manager = shownAgent(runtimeId)
    if (!manager) return { kind: 'error', code: 'unavailable' }
    return fetchSubagentTranscript(manager, ref, cursor)
  })
}
