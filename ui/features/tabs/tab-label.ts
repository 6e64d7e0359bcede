import { baseName } from '../../../shared/paths'
import type { Workspace } from '../../../shared/types/workspace'

export const tabLabel = ({ name, path }: Workspace): string => name || baseName(path)
