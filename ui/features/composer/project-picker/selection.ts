import { pathsEqual } from '../../../../shared/paths'
import type { Workspace } from '../../../../shared/types/workspace'

/** Null for "No project", which is the workspace on the home directory. */
export function chatProjectSelection(
  activeWorkspace: Workspace | null,
  homePath: string | null,
): Workspace | null {
  if (!activeWorkspace) return null
  return homePath !== null && pathsEqual(activeWorkspace.path, homePath) ? null : activeWorkspace
}

export const byLastUse = (workspaces: Workspace[]): Workspace[] =>
  workspaces.toSorted((a, b) => b.lastActiveAt - a.lastActiveAt)
