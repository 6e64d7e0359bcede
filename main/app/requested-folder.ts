import { basename, resolve } from 'node:path'
import { exists, isFolder } from '../base/exists'
import { canEnter } from '../base/silent-drive'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

const WORKSPACE_ENV_VAR = 'VELL_DESKTOP_WORKSPACE'

type Workspaces = Pick<WorkspaceManager, 'createWorkspace' | 'setActiveWorkspace'>

/** None on a drive that doesn't answer: the folder may well be there. */
async function findObstacle(path: string): Promise<string | null> {
  if ((await canEnter(path)) === undefined || (await isFolder(path))) return null
  return (await exists(path)) ? 'is not a folder' : 'does not exist'
}

/** Opens the folder that the launcher was given. */
export async function applyWorkspaceFromEnv(manager: Workspaces): Promise<void> {
  const requested = process.env[WORKSPACE_ENV_VAR]
  if (!requested) return
  const path = resolve(requested)
  const obstacle = await findObstacle(path)
  if (obstacle) {
    console.warn(`[Vell-Corvane] ${WORKSPACE_ENV_VAR}=${requested} ${obstacle}; ignoring`)
    return
  }
  const workspace = await manager.createWorkspace(basename(path) || path, path)
  manager.setActiveWorkspace(workspace.id)
}
