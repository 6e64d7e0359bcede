import { isBusy } from '../../../shared/agent/activity'
import type { VellStartOptions } from '../../../shared/types/agent'
import type { PermissionMode } from '../../../shared/types/permissions'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { appLog } from '../../base/app-log'
import { loadAppSettings } from '../../settings/app-settings'
import type { WorkspaceManager } from '../workspace-manager'
import { restartOptions } from './restart-agents'
import { applyPermissionModeToStartOptions } from './start-options'

const BACKGROUND_WORK_CHECK_MS = 1_000

/**
 * An agent keeps the permission mode it was started with. From the first change on, every agent with
 * another mode than the chosen one is restarted: at once, or as soon as it has started or ended its turn
 * and its background work.
 */
export function followPermissionMode(manager: WorkspaceManager): (mode: PermissionMode) => void {
  let chosen: PermissionMode | null = null
  let nextCheck: NodeJS.Timeout | undefined

  const isOutdated = (runtime: SessionRuntimeInfo) =>
    chosen !== null &&
    runtime.status === 'running' &&
    !isBusy(runtime) &&
    manager.permissionModeOf(runtime.runtimeId) !== chosen

  async function startOptions(
    runtimeId: string,
    cwd: string,
    permissionMode: PermissionMode,
  ): Promise<VellStartOptions> {
    const settings = await loadAppSettings()
    const options = restartOptions(manager, runtimeId, cwd, settings)
    return applyPermissionModeToStartOptions(options, { ...settings, permissionMode })
  }

  async function restart(runtimeId: string): Promise<void> {
    // Not within the news of the tab, but before the prompt that follows an ended turn arrives.
    await null
    const info = manager.getSessionRuntime(runtimeId)
    const workspace = info && manager.getWorkspace(info.workspaceId)
    // Others stop and start agents too.
    if (!chosen || !workspace || !isOutdated(info)) return
    if (manager.hasBackgroundWork(runtimeId)) {
      // The end of such work changes nothing about the tab, so no news of it will come.
      clearTimeout(nextCheck)
      nextCheck = setTimeout(followAll, BACKGROUND_WORK_CHECK_MS).unref()
      return
    }
    const options = startOptions(runtimeId, workspace.path, chosen)
    await manager.restartSessionRuntime(runtimeId, options, { keepActivity: true })
  }

  function follow(info: SessionRuntimeInfo): void {
    if (!isOutdated(info)) return
    restart(info.runtimeId).catch((error: unknown) => {
      appLog.warn('workspaces', 'Could not restart an agent for its new permission mode', error)
    })
  }

  function followAll(): void {
    for (const info of manager.getSessionRuntimes()) follow(info)
  }

  manager.onSessionRuntime(follow)
  return (mode) => {
    chosen = mode
    followAll()
  }
}
