import type { Workspace } from '../../shared/types/workspace'
import { loadAppSettings } from '../settings/app-settings'
import { applyPermissionModeToStartOptions, applyResumePreference } from './start-options'
import type { WorkspaceManager } from './workspace-manager'

/** For what agents learn only at their start. */
export async function restartAgents(
  manager: WorkspaceManager,
  { id, path }: Workspace,
): Promise<void> {
  const settings = await loadAppSettings(path)
  const startOptions = (runtimeId?: string) => {
    const base = manager.withSessionEngine(runtimeId, { cwd: path })
    return applyPermissionModeToStartOptions(applyResumePreference(base, settings), settings)
  }
  const running = manager.getSessionRuntimes(id).filter(({ status }) => status === 'running')
  if (running.length > 0) {
    await Promise.all(
      running.map(({ runtimeId }) =>
        manager.restartSessionRuntime(runtimeId, startOptions(runtimeId)),
      ),
    )
    return
  }
  const agent = manager.getVellManager(id)
  if (agent?.getStatus().status !== 'running') return
  agent.stop()
  await agent.start(await startOptions())
}
