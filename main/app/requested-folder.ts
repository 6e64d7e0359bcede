import { existsSync, statSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import type { WorkspaceManager } from '../workspaces/workspace-manager'

const WORKSPACE_ENV_VAR = 'VELL_DESKTOP_WORKSPACE'

type Workspaces = Pick<WorkspaceManager, 'getWorkspaces' | 'createWorkspace' | 'setActiveWorkspace'>

/** Opens the folder that the launcher was given. */
export async function applyWorkspaceFromEnv(manager: Workspaces): Promise<void> {
  const requested = process.env[WORKSPACE_ENV_VAR]
  if (!requested) return
  const path = resolve(requested)
  if (!existsSync(path)) {
    console.warn(`[Vell-Corvane] ${WORKSPACE_ENV_VAR}=${requested} does not exist; ignoring`)
    return
  }
  if (!statSync(path).isDirectory()) {
    console.warn(`[Vell-Corvane] ${WORKSPACE_ENV_VAR}=${requested} is not a folder; ignoring`)
    return
  }
  const known = manager.getWorkspaces().find((workspace) => workspace.path === path)
  const workspace = known ?? (await manager.createWorkspace(basename(path) || path, path))
  manager.setActiveWorkspace(workspace.id)
}
