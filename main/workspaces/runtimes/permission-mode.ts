import type { PermissionMode } from '../../../shared/types/permissions'
import { appLog } from '../../base/app-log'
import type { WorkspaceManager } from '../workspace-manager'
import { restartOutdatedAgents } from './outdated-agents'

/** From the first change on, every agent gets the chosen permission mode once it has no work to lose. */
export function followPermissionMode(manager: WorkspaceManager): (mode: PermissionMode) => void {
  let chosen: PermissionMode | null = null
  const restartOutdated = restartOutdatedAgents(manager, {
    isOutdated: (runtimeId) => chosen !== null && manager.permissionModeOf(runtimeId) !== chosen,
    settings: () => (chosen ? { permissionMode: chosen } : {}),
  })
  return (mode) => {
    chosen = mode
    restartOutdated().catch((error: unknown) => {
      appLog.warn('workspaces', 'Could not restart an agent for its new permission mode', error)
    })
  }
}
