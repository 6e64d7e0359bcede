import { promptRefusal } from '../../shared/prompts/prompt-outcome'
import type { WorkflowAction, WorkflowControlFailure } from '../../shared/types/workflows'
import { isWorkflowActionAllowed } from '../../shared/workflows/run-rules'
import { RpcTimeoutError } from '../agent/rpc/rpc-protocol'
import { hasExtensionCommand } from '../extensions/skills/agent-commands'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import type { WorkflowWorkspace } from './projects/workflow-workspaces'
import { readRunRecord } from './runs/run-file'
import { summarizeRun } from './runs/run-summary'

/** Asks the run's own session, which need not be the one shown. Answers why not, or null. */
export async function controlRun(
  workspaceManager: WorkspaceManager,
  workspace: WorkflowWorkspace,
  runId: string,
  action: WorkflowAction,
): Promise<WorkflowControlFailure | null> {
  const raw = await readRunRecord(workspace, runId)
  const run = raw && summarizeRun(raw)
  if (!run || !isWorkflowActionAllowed(action, run.status)) return 'status-not-permitted'
  const agent =
    run.sessionId && workspaceManager.getVellManagerForSession(workspace.id, run.sessionId)
  if (!agent) return 'no-vell'
  if (agent.getStatus().status !== 'running') return 'vell-not-running'
  if (!(await hasExtensionCommand(agent, 'workflows'))) return 'extension-missing'
  try {
    const reply = await agent.sendControlPrompt(`/workflows ${action} ${runId}`)
    return promptRefusal(reply) ? 'dispatch-failed' : null
  } catch (error) {
    return error instanceof RpcTimeoutError ? 'timeout' : 'dispatch-failed'
  }
}
