import { join, resolve } from 'node:path'

export const GUI_DATA_ENV_VAR = 'VELL_DESKTOP_USER_DATA_DIR'
const CANONICAL_GUI_DATA_DIR_NAME = 'vell-desktop'
const LEGACY_GUI_DATA_DIR_NAME = '.vell-desktop-gui'
const LEGACY_SHELL_STORAGE_NAMES = ['VELL Desktop', 'vell-desktop-gui']

export const GUI_DATA_FILES = [
  'archived-sessions.json',
  'notes.json',
  'session-auto-tags.json',
  'session-tags.json',
  'settings.json',
  'workspaces.json',
]

export interface GuiDataDirOptions {
  homeDir?: string
  userDataDir?: string
  appDataDir?: string
  files?: string[]
}

const homeOf = (options?: GuiDataDirOptions): string =>
  options?.homeDir ?? process.env.HOME ?? process.env.USERPROFILE ?? ''

export function getGuiDataDir(options?: GuiDataDirOptions): string {
  const configured = options?.userDataDir ?? process.env[GUI_DATA_ENV_VAR]
  return configured || join(homeOf(options), LEGACY_GUI_DATA_DIR_NAME)
}

/** Where a store keeps a file. Ask at first use: the folder is fixed during start-up. */
export function getGuiDataPath(fileName: string, options?: GuiDataDirOptions): string {
  return join(getGuiDataDir(options), fileName)
}

export function configureGuiDataDir(dir: string): void {
  process.env[GUI_DATA_ENV_VAR] = dir
}

export function getExternalGuiDataDir(env: NodeJS.ProcessEnv = process.env): string | undefined {
  const value = env[GUI_DATA_ENV_VAR]
  return value ? resolve(value) : undefined
}

export function getCanonicalUserDataDir(appDataDir: string): string {
  return join(appDataDir, CANONICAL_GUI_DATA_DIR_NAME)
}

export function getLegacyGuiDataDirs(options?: GuiDataDirOptions): string[] {
  const dirs = [join(homeOf(options), LEGACY_GUI_DATA_DIR_NAME)]
  const { appDataDir } = options ?? {}
  return appDataDir
    ? [...dirs, ...LEGACY_SHELL_STORAGE_NAMES.map((name) => join(appDataDir, name))]
    : dirs
}
