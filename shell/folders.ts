import { readdir, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { FolderEntry, Services } from './messages'

/** Behind a link may stand a folder too. */
const isFolder = (path: string) =>
  stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  )

/** A folder as the file dialogs show it: folders first, hidden entries left out. */
export const listFolder: Services['listFolder'] = async (path) => {
  const folder = resolve(path)
  const found = await readdir(folder, { withFileTypes: true })
  const entries = await Promise.all(
    found
      .filter((entry) => !entry.name.startsWith('.'))
      .map(async (entry): Promise<FolderEntry> => {
        const { name } = entry
        const leadsOn = entry.isSymbolicLink() && (await isFolder(join(folder, name)))
        return { name, isFolder: entry.isDirectory() || leadsOn }
      }),
  )
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name))
  return { path: folder, entries }
}
