import type { AgentEngineKind } from '../../shared/types/agent'
import { findConfiguredEngineKind } from '../agent/cli'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

/** The engine in front of the user, else the one that the settings lead to. */
export async function activeEngineKind(
  workspaceManager: Pick<WorkspaceManager, 'getActiveVellManager'>,
): Promise<AgentEngineKind> {
  // Another may be in front by the time the settings are known.
  const manager = workspaceManager.getActiveVellManager()
  // An agent that never ran answers with it too.
  const configured = await findConfiguredEngineKind()
  return manager?.getEngineKind() ?? configured
}
