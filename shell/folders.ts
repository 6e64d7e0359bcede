import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { FolderEntry, Services } from './messages'

/** A path as someone types it. */
export const absolute = (path: string) => resolve(path.replace(/^~(?=$|[\\/])/, () => homedir()))

/** Behind a link may stand a folder too. */
export const kindOfPath: Services['kindOfPath'] = (path) =>
  stat(absolute(path)).then(
    (stats) => (stats.isDirectory() ? 'folder' : 'file'),
    () => null,
  )

/** A folder as the file dialogs show it: folders first, hidden entries left out. */
export const listFolder: Services['listFolder'] = async (path) => {
  const folder = absolute(path)
  const found = await readdir(folder, { withFileTypes: true })
  const entries = await Promise.all(
    found
      .filter((entry) => !entry.name.startsWith('.'))
      .map(async (entry): Promise<FolderEntry> => {
        const { name } = entry
        const leadsOn =
          entry.isSymbolicLink() && (await kindOfPath(join(folder, name))) === 'folder'
        return { name, isFolder: entry.isDirectory() || leadsOn }
      }),
  )
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name))
  return { path: folder, entries }
}
