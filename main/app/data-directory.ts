/*
 * Chooses the data folder, an external one before the canonical one, and makes Electron and the
 * rest of the application use it.
 */
import { mkdirSync } from 'node:fs'
import { app } from 'electron'
import {
  configureGuiDataDir,
  getCanonicalUserDataDir,
  getExternalGuiDataDir,
} from '../base/data-dir'

export const dataDirectory = (): string =>
  getExternalGuiDataDir() ?? getCanonicalUserDataDir(app.getPath('appData'))

/** Settles where everything is kept, for us, the shell and every child. */
export function fixDataDirectory(): { isExternal: boolean } {
  const external = getExternalGuiDataDir()
  const folder = dataDirectory()
  // Has to come before `setPath`, which throws for a folder that doesn't exist.
  mkdirSync(folder, { recursive: true })
  app.setPath('userData', folder)
  configureGuiDataDir(folder)
  return { isExternal: external !== undefined }
}
