import { availableLanguages } from '../../shared/i18n'
import { inTurn } from '../../shared/in-turn'
import { DEFAULT_SETTINGS, normalizeStoredSettings } from '../../shared/settings/app-settings'
import { shortcutProblem } from '../../shared/settings/shortcuts'
import type { AppSettings } from '../../shared/types/settings'
import { isRecord, parseJson, parseRecord } from '../../shared/values'
import { appLog } from '../base/app-log'
import { check } from '../base/arguments'
import { getGuiDataPath } from '../base/data-dir'
import { isLink, readIfThere } from '../base/exists'
import { setAsideSync, writeStoreFile } from '../base/store-file'
import { isPseudoLanguageEnabled } from './language'

const SETTINGS_FILE_NAME = 'settings.json'
export const getSettingsPath = () => getGuiDataPath(SETTINGS_FILE_NAME)
/** The last settings saved, for when the file itself can't be read. */
const getBackupPath = () => `${getSettingsPath()}.bak`

/** The last text in order, from whoever wrote it: the user's own edits are newer than the backup. */
let lastRead = { path: '', text: '' }

/** Null without a file; anything else that can't be read as settings raises an error. */
async function readStored(path = getSettingsPath()): Promise<Record<string, unknown> | null> {
  const text = await readIfThere(path)
  if (text === null) {
    // The folder that a link leads to may be away for now.
    return path === getSettingsPath() && (await isLink(path)) ? readBackup() : null
  }
  const stored = parseJson(text)
  if (!isRecord(stored)) throw new Error(`${SETTINGS_FILE_NAME} holds no settings`)
  if (path === getSettingsPath()) lastRead = { path, text }
  return stored
}

async function readBackup(): Promise<Record<string, unknown> | null> {
  if (lastRead.path === getSettingsPath()) return parseRecord(lastRead.text)
  return readStored(getBackupPath()).catch(() => null)
}

/** The settings as they stand in the file, or the defaults. Never fails. */
export async function loadAppSettings(workspacePath?: string): Promise<AppSettings> {
  const stored = await readStored().catch(readBackup)
  if (stored) return normalizeStoredSettings(stored, availableLanguages(isPseudoLanguageEnabled()))
  const home = process.env.HOME ?? process.env.USERPROFILE
  return {
    ...structuredClone(DEFAULT_SETTINGS),
    defaultCwd: workspacePath ?? home ?? process.cwd(),
  }
}

function checkShortcuts(shortcuts: unknown): void {
  check(isRecord(shortcuts), 'Invalid keyboard shortcuts')
  const problem = shortcutProblem(shortcuts, process.platform)
  check(!problem, `Invalid keyboard shortcut: ${problem?.action} (${problem?.kind})`)
}

async function readForSave(): Promise<Record<string, unknown>> {
  try {
    return (await readStored()) ?? {}
  } catch (error) {
    // Out of reach for now is not damaged.
    if ((error as NodeJS.ErrnoException).code) throw error
    setAsideSync(getSettingsPath())
    return (await readBackup()) ?? {}
  }
}

const saveInTurn = inTurn()

/** Lays `partial` over the stored settings. Saves follow each other, so none drops another's keys. */
export async function saveAppSettings(partial: Partial<AppSettings>): Promise<void> {
  if ('shortcuts' in partial) checkShortcuts(partial.shortcuts)
  await saveInTurn(async () => {
    try {
      const merged = { ...DEFAULT_SETTINGS, ...(await readForSave()), ...partial }
      const text = JSON.stringify(merged, null, 2)
      await writeStoreFile(getSettingsPath(), text)
      lastRead = { path: getSettingsPath(), text }
      await writeStoreFile(getBackupPath(), text).catch(() => {})
    } catch (error) {
      appLog.error('settings', `Failed to save ${SETTINGS_FILE_NAME}`, error)
      throw error
    }
  })
}
