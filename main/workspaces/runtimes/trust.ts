import { appLog } from '../../base/app-log'
import type { WorkspaceManager } from '../workspace-manager'
import { restartOutdatedAgents } from './outdated-agents'

/**
 * New trust reaches an agent once it has no work to lose; trust that is withdrawn ends its work. The
 * folder may belong to several workspaces: to a project of its own and to linked tasks.
 */
export function followTrust(manager: WorkspaceManager): () => Promise<void> {
  const restartOutdated = restartOutdatedAgents(manager, {
    isOutdated: (runtimeId) => manager.trustChangeOf(runtimeId) !== null,
    isUrgent: (runtimeId) => manager.trustChangeOf(runtimeId) === 'withdrawn',
  })
  return async () => {
    // A map that can't be written keeps no agent from hearing of the change.
    const maps = manager.getWorkspaces().map((workspace) =>
      manager.updateRepoMap(workspace).catch((error: unknown) => {
        appLog.warn('workspaces', 'Could not tell a linked task of a change of trust', error)
      }),
    )
    await Promise.all([restartOutdated(), ...maps])
  }
}
