import { isBusy, isWorking } from '../../../shared/agent/activity'
import type { VellStartOptions } from '../../../shared/types/agent'
import type { AppSettings } from '../../../shared/types/settings'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { appLog } from '../../base/app-log'
import { loadAppSettings } from '../../settings/app-settings'
import type { WorkspaceManager } from '../workspace-manager'
import { applyModelDefaults, applyPermissionModeToStartOptions, keepModel } from './start-options'

const BACKGROUND_WORK_CHECK_MS = 1_000

interface Rule {
  /** Whether an agent was started with something that has changed since. */
  isOutdated(runtimeId: string): boolean
  /** Whether the change is worth the work that the agent does. */
  isUrgent?(runtimeId: string): boolean
  /** Newer than the saved settings. */
  settings?(): Partial<AppSettings>
}

/**
 * Some things an agent learns only at its start. One that is outdated is restarted: at once, or as
 * soon as it has started or ended its turn and its background work. Returns a function to call after
 * a change, which settles when the idle agents run again.
 */
export function restartOutdatedAgents(
  manager: WorkspaceManager,
  { isOutdated, isUrgent = () => false, settings: newer = () => ({}) }: Rule,
): () => Promise<void> {
  let nextCheck: NodeJS.Timeout | undefined

  const isDue = (runtime: SessionRuntimeInfo) =>
    runtime.status === 'running' &&
    isOutdated(runtime.runtimeId) &&
    (!isBusy(runtime) || isUrgent(runtime.runtimeId))

  async function startOptions(runtimeId: string, cwd: string): Promise<VellStartOptions> {
    const settings = { ...(await loadAppSettings()), ...newer() }
    // What the tab's agent had before goes on, and the settings say the rest.
    const base = manager.withSessionEngine(runtimeId, { cwd })
    const kept = keepModel(base, manager.getSessionManager(runtimeId))
    return applyPermissionModeToStartOptions(applyModelDefaults(kept, settings), settings)
  }

  async function restart(runtimeId: string): Promise<void> {
    // Not within the news of the tab, but before the prompt that follows an ended turn arrives.
    await null
    const info = manager.getSessionRuntime(runtimeId)
    const workspace = info && manager.getWorkspace(info.workspaceId)
    // Others stop and start agents too.
    if (!workspace || !isDue(info)) return
    if (manager.hasBackgroundWork(runtimeId) && !isUrgent(runtimeId)) {
      // The end of such work changes nothing about the tab, so no news of it will come.
      clearTimeout(nextCheck)
      nextCheck = setTimeout(
        () => manager.getSessionRuntimes().forEach(follow),
        BACKGROUND_WORK_CHECK_MS,
      ).unref()
      return
    }
    await manager.restartSessionRuntime(runtimeId, startOptions(runtimeId, workspace.path), {
      keepActivity: !isWorking(info),
    })
  }

  function follow(info: SessionRuntimeInfo): void {
    if (!isDue(info)) return
    restart(info.runtimeId).catch((error: unknown) => {
      appLog.warn('workspaces', 'Could not restart an outdated agent', error)
    })
  }

  manager.onSessionRuntime(follow)
  return async () => {
    const runtimes = manager.getSessionRuntimes()
    await Promise.all(runtimes.map(({ runtimeId }) => restart(runtimeId)))
  }
}
