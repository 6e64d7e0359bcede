import { join } from 'node:path'
import { shell } from 'electron'
import { isTeamId } from '../../../shared/teams/role-rules'
import { exists } from '../../base/exists'

/** Shows an item's folder, else that of all items; nothing while there is neither. */
export async function openItemFolder(root: string, id?: unknown): Promise<string> {
  const folder = isTeamId(id) ? join(root, id) : root
  if (await exists(folder)) return shell.openPath(folder)
  return (await exists(root)) ? shell.openPath(root) : ''
}
