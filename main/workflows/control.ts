import { promptRefusal } from '../../shared/prompts/prompt-outcome'
import type { WorkflowAction, WorkflowControlFailure } from '../../shared/types/workflows'
import type { SessionRuntimeInfo } from '../../shared/types/workspace'
import { isWorkflowActionAllowed } from '../../shared/workflows/run-rules'
import { RpcTimeoutError } from '../agent/rpc/rpc-protocol'
import type { VellRpcManager } from '../agent/run/process-manager'
import { hasExtensionCommand } from '../extensions/skills/agent-commands'
import { isStoredSession } from '../sessions/stored-session'
import { workspaceTrustStore } from '../settings/workspace-trust'
import type { WorkflowWorkspace } from './projects/workflow-workspaces'
import type { WorkflowServices } from './run-owners'
import { readRunRecord } from './runs/run-file'
import { type RunSummary, summarizeRun } from './runs/run-summary'

/** Asks the agent that works on the run, which need not be the one shown. Answers why not, or null. */
export async function controlRun(
  services: WorkflowServices,
  workspace: WorkflowWorkspace,
  runId: string,
  action: WorkflowAction,
): Promise<WorkflowControlFailure | null> {
  const raw = await readRunRecord(workspace, runId)
  const run = raw && summarizeRun(raw)
  if (!run || !isWorkflowActionAllowed(action, run.status)) return 'status-not-permitted'
  const agent =
    services.runOwners.find(workspace.id, run) ?? (await findHeir(services, workspace, run, action))
  if (typeof agent === 'string') return agent
  if (!(await hasExtensionCommand(agent, 'workflows'))) return 'extension-missing'
  try {
    const reply = await agent.sendControlPrompt(`/workflows ${action} ${runId}`)
    return promptRefusal(reply) ? 'dispatch-failed' : null
  } catch (error) {
    return error instanceof RpcTimeoutError ? 'timeout' : 'dispatch-failed'
  }
}

/**
 * The agent that takes over a run whose own has ended. The run's session may be opened again, unless
 * nothing was ever said in it: then any agent of the workspace will do.
 */
async function findHeir(
  { workspaceManager }: WorkflowServices,
  workspace: WorkflowWorkspace,
  { runId, sessionId }: RunSummary,
  action: WorkflowAction,
): Promise<VellRpcManager | WorkflowControlFailure> {
  if (!sessionId) return 'no-vell'
  const agentOf = (runtime: SessionRuntimeInfo | null) =>
    runtime?.status === 'running' ? workspaceManager.getSessionManager(runtime.runtimeId) : null
  const isHeldElsewhere = workspaceManager
    .getSessionRuntimes()
    .some((runtime) => agentOf(runtime)?.sessionIds.has(sessionId))
  if (isHeldElsewhere || (await isStoredSession(sessionId))) {
    const tab = workspaceManager.getVellManagerForSession(workspace.id, sessionId)
    const isShown = tab !== null && tab === workspaceManager.getVellManager(workspace.id)
    return isShown ? 'vell-not-running' : 'session-closed'
  }
  // A cloned repository can bring a run, whose script nobody here has ever started.
  const isOfProject = (await readRunRecord({ ...workspace, keys: [] }, runId)) !== null
  if (action === 'resume' && isOfProject && !workspaceTrustStore.isTrusted(workspace.path)) {
    return 'workspace-untrusted'
  }
  const shown = workspaceManager.getWorkspaceSessionRuntime(workspace.id)
  const others = workspaceManager.getSessionRuntimes(workspace.id)
  return [shown, ...others].map(agentOf).find((agent) => agent !== null) ?? 'no-vell'
}
