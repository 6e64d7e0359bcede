import type { Workspace } from '../../shared/types/workspace'
import { workspaceNameFromFolderPath } from '../store/workspaces'

export const tabLabel = ({ name, path }: Workspace): string =>
  name || workspaceNameFromFolderPath(path)
