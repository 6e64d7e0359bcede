import {
  promptRanWithoutAgent,
  promptRefusal,
  promptResultRefusal,
  reportsNoAgentRun,
  reportsPromptOutcome,
} from '../../../shared/prompts/prompt-outcome'
import type { AgentEvent } from '../../../shared/types/agent'
import { isBlockingDialog } from '../questions/dialog-queue'
import type { RuntimeTable, SessionRuntimeEntry } from './runtime-table'

/** Ends a prompt that started no agent run. A refusal stays with the runtime for its chat to show. */
function settleRunlessPrompt(
  table: RuntimeTable,
  entry: SessionRuntimeEntry,
  refusal: { reason: string } | null | undefined,
): void {
  entry.runlessPromptRuns = null
  if (!refusal) {
    table.setActivity(entry, 'completed')
    return
  }
  entry.lastActiveAt = Date.now()
  entry.info = { ...entry.info, activity: 'failed', promptRefusal: refusal.reason }
  table.push(entry)
}

/**
 * Sends a task's first prompt and settles it when it starts no run; a run settles itself. Answers
 * why the agent refused it at once, if it did.
 */
export async function sendTaskPrompt(
  table: RuntimeTable,
  entry: SessionRuntimeEntry,
  message: string,
): Promise<string | null> {
  const { manager } = entry
  entry.lastActiveAt = Date.now()
  const runsAtSend = entry.agentRunStarts
  const reportsOutcome = reportsPromptOutcome(manager.getEngineKind())
  if (reportsOutcome) entry.runlessPromptRuns = runsAtSend

  const reply = await manager.sendCommand({ type: 'prompt', message })
  if (!table.has(entry)) return null
  if (reportsOutcome && entry.runlessPromptRuns === null) return null

  const refusal = promptRefusal(reply)
  if (refusal) {
    settleRunlessPrompt(table, entry, refusal)
    return refusal.reason
  }
  if (entry.agentRunStarts !== runsAtSend) return null
  if (promptRanWithoutAgent(reply)) settleRunlessPrompt(table, entry, null)
  else if (!reportsOutcome) {
    const state = await manager.sendCommand({ type: 'get_state' })
    if (!table.has(entry) || entry.agentRunStarts !== runsAtSend) return null
    if (reportsNoAgentRun(state)) settleRunlessPrompt(table, entry, null)
  }
  return null
}

/** Derives a runtime's activity from what its agent says. */
export function followAgentEvents(table: RuntimeTable, entry: SessionRuntimeEntry): void {
  const { manager } = entry
  // A closed tab's agent may still speak while it ends.
  const on = (name: string, react: (event: AgentEvent) => void) =>
    manager.on(name, (event: AgentEvent) => {
      if (table.has(entry)) react(event)
    })

  const asking = new Set<unknown>()
  let activityBefore = entry.info.activity
  const settleDialog = (id: unknown) => {
    if (!asking.delete(id) || asking.size > 0 || !table.has(entry)) return
    if (entry.info.activity === 'needs-approval') table.setActivity(entry, activityBefore)
  }

  on('status-change', () => {
    const { status } = manager.getStatus()
    if (status !== 'running') asking.clear()
    if (status === 'stopped') table.noteAgentEnd(entry)
    // A failed answer stays one when its agent runs again.
    if (status === 'running' && entry.info.activity === 'failed' && !manager.hasFailedAnswer) {
      entry.info = { ...entry.info, activity: null }
    }
    table.push(entry)
  })
  on('startup-phase', () => table.push(entry))
  on('owing-change', () => table.push(entry))
  on('agent_start', () => {
    entry.agentRunStarts++
    entry.waitingTask = null
    const { promptRefusal: _refusal, wasCutShort: _cut, ...info } = entry.info
    entry.info = info
    table.setActivity(entry, 'working')
  })
  const endTurn = () => table.setActivity(entry, manager.hasFailedAnswer ? 'failed' : 'completed')
  on('agent_end', () => {
    asking.clear()
    endTurn()
  })
  // The agent tries a failed answer again by itself, and the turn goes on.
  on('auto_retry_start', () => table.setActivity(entry, 'working'))
  on('auto_retry_end', ({ success }) => {
    if (success !== true) endTurn()
  })
  on('prompt_result', (event) => {
    if (entry.runlessPromptRuns !== entry.agentRunStarts) return
    settleRunlessPrompt(table, entry, promptResultRefusal(event))
  })
  const waitForUser = (id: unknown) => {
    if (!table.has(entry)) return
    if (asking.size === 0) activityBefore = entry.info.activity
    asking.add(id)
    table.setActivity(entry, 'needs-approval')
  }
  on('extension_ui_request', (event) => {
    if (event.method === 'cancel') settleDialog(event.targetId)
    if (isBlockingDialog(event)) waitForUser(event.id)
  })
  manager.on('asks-user', waitForUser)
  manager.on('dialog-answered', settleDialog)
  on('exit', () => {
    // The mark of a failed answer must not hide that the agent is gone.
    if (entry.info.activity === 'failed') table.setActivity(entry, null)
    table.setActivity(entry, 'failed')
  })
}
