import { existsSync, mkdirSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { app } from 'electron'
import {
  configureGuiDataDir,
  GUI_DATA_FILES,
  type GuiDataDirOptions,
  getCanonicalUserDataDir,
  getExternalGuiDataDir,
  getGuiDataDir,
  getLegacyGuiDataDirs,
} from '../base/data-dir'
import { writeStoreFile } from '../base/store-file'

export const dataDirectory = (): string =>
  getExternalGuiDataDir() ?? getCanonicalUserDataDir(app.getPath('appData'))

/** Settles where everything is kept, for us, the shell and every child. */
export function fixDataDirectory(): { isExternal: boolean } {
  const external = getExternalGuiDataDir()
  const folder = dataDirectory()
  mkdirSync(folder, { recursive: true })
  app.setPath('userData', folder)
  configureGuiDataDir(folder)
  return { isExternal: external !== undefined }
}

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
