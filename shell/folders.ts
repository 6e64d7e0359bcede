import { readdir } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { Services } from './messages'

/** A folder as the file dialogs show it: folders first, hidden entries left out. */
export const listFolder: Services['listFolder'] = async (path) => {
  const folder = resolve(path)
  const found = await readdir(folder, { withFileTypes: true })
  const entries = found
    .filter((entry) => !entry.name.startsWith('.'))
    .map((entry) => ({ name: entry.name, isFolder: entry.isDirectory() }))
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name))
  return { path: folder, entries }
}
