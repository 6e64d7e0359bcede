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
      running.map(async ({ runtimeId }) => {
        const options = await startOptions(runtimeId)
        // It may have been closed or stopped meanwhile.
        if (manager.getSessionRuntime(runtimeId)?.status !== 'running') return
        await manager.restartSessionRuntime(runtimeId, options)
      }),
    )
    return
  }
  const options = await startOptions()
  const agent = manager.getVellManager(id)
  if (agent?.getStatus().status !== 'running') return
  agent.stop()
  await agent.start(options)
}
