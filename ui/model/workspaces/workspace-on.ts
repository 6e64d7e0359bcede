import { pathsEqual } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'

/** A task that works in the folder of a project doesn't stand for it. */
export const workspaceOn = (
  { workspaces }: { workspaces: Workspace[] },
  folder: string,
): Workspace | undefined =>
  workspaces.find(({ path, sessions }) => !sessions && pathsEqual(path, folder))
