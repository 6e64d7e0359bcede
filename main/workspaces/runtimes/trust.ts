import type { Workspace } from '../../../shared/types/workspace'
import { loadAppSettings } from '../../settings/app-settings'
import type { WorkspaceManager } from '../workspace-manager'
import { restartOutdatedAgents } from './outdated-agents'
import { applySettings, keepModel } from './start-options'

/** New trust reaches an agent once it has no work to lose; trust that is withdrawn ends its work. */
export function followTrust(manager: WorkspaceManager): (workspace: Workspace) => Promise<void> {
  const restartOutdated = restartOutdatedAgents(manager, {
    isOutdated: (runtimeId) => manager.trustChangeOf(runtimeId) !== null,
    isUrgent: (runtimeId) => manager.trustChangeOf(runtimeId) === 'withdrawn',
  })
  return async (workspace) => {
    const { id, path } = workspace
    await manager.updateRepoMap(workspace)
    await restartOutdated(id)
    // One that was restarted after its last tab had closed.
    const agent = manager.getWorkspaceSessionRuntime(id) ? null : manager.getVellManager(id)
    if (agent?.getStatus().status !== 'running') return
    const options = keepModel({ cwd: path }, agent)
    agent.stop()
    await agent.start(await applySettings(options, await loadAppSettings()))
  }
}
