import { pathsEqual } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'

export const workspaceOn = (
  { workspaces }: { workspaces: Workspace[] },
  folder: string,
): Workspace | undefined => workspaces.find(({ path }) => pathsEqual(path, folder))
