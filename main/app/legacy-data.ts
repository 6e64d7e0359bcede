import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import {
  GUI_DATA_FILES,
  type GuiDataDirOptions,
  getGuiDataDir,
  getLegacyGuiDataDirs,
} from '../base/data-dir'
import { writeStoreFile } from '../base/store-file'

async function readFirst(folders: string[], name: string): Promise<Buffer | null> {
  for (const folder of folders) {
    const path = join(folder, name)
    if (existsSync(path)) return readFile(path)
  }
  return null
}

/** Takes over what older versions stored elsewhere. Theirs stays, and ours is never replaced. */
export async function migrateLegacyGuiData(options: GuiDataDirOptions): Promise<void> {
  const folder = getGuiDataDir(options)
  const legacyFolders = getLegacyGuiDataDirs(options)
  await mkdir(folder, { recursive: true })
  for (const name of options.files ?? GUI_DATA_FILES) {
    const target = join(folder, name)
    if (existsSync(target)) continue
    const content = await readFirst(legacyFolders, name)
    // Whole or not at all: half a file would count as migrated for ever.
    if (content) await writeStoreFile(target, content)
  }
}
