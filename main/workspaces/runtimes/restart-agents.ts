import type { VellStartOptions } from '../../../shared/types/agent'
import type { AppSettings } from '../../../shared/types/settings'
import type { Workspace } from '../../../shared/types/workspace'
import { loadAppSettings } from '../../settings/app-settings'
import type { WorkspaceManager } from '../workspace-manager'
import {
  applyModelDefaults,
  applyPermissionModeToStartOptions,
  applyResumePreference,
  keepModel,
} from './start-options'

/** What a tab's agent had before goes on, and the settings say the rest. */
export function restartOptions(
  manager: WorkspaceManager,
  runtimeId: string | undefined,
  cwd: string,
  settings: AppSettings,
): VellStartOptions {
  const agent = runtimeId ? manager.getSessionManager(runtimeId) : null
  const base = manager.withSessionEngine(runtimeId, { cwd })
  return applyModelDefaults(keepModel(base, agent), settings)
}

/** For what agents learn only at their start. */
export async function restartAgents(
  manager: WorkspaceManager,
  { id, path }: Workspace,
): Promise<void> {
  const settings = await loadAppSettings(path)
  const startOptions = (runtimeId?: string) => {
    const base = restartOptions(manager, runtimeId, path, settings)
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
