import { rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { t } from '../../shared/i18n'
import {
  PERMISSION_RULES_FILE_NAME,
  PERMISSION_RULES_VERSION,
  validatePermissionRulesFile,
  WORKSPACE_RULES_DIR_NAME,
} from '../../shared/settings/permission-rules'
import { visibleName } from '../../shared/text/visible-text'
import type { PermissionRule, WorkspaceRulesStatus } from '../../shared/types/permissions'
import { messageOf, parseJson } from '../../shared/values'
import { resolveInsideWorkspace } from '../base/confinement'
import { getGuiDataPath } from '../base/data-dir'
import { isLink, isMissing } from '../base/exists'
import { readOutsideFile } from '../base/outside-file'
import { replaceFile, temporarySuffix } from '../base/replace-file'
import { setAsideSync, writeStoreFile } from '../base/store-file'
import { loadAppSettings, saveAppSettings } from './app-settings'
import { workspaceTrustStore } from './workspace-trust'

export const MAX_PERMISSION_RULES_FILE_BYTES = 512 * 1024

export const getGlobalPermissionRulesPath = (): string => getGuiDataPath(PERMISSION_RULES_FILE_NAME)

export const workspaceRulesPath = (folder: string): string =>
  join(folder, WORKSPACE_RULES_DIR_NAME, PERMISSION_RULES_FILE_NAME)

const parseRules = (text: string): PermissionRule[] =>
  validatePermissionRulesFile(parseJson(text)).rules

/** The content of a rules file; fails when the rules are none. */
export function formatRules(rules: unknown): string {
  const file = validatePermissionRulesFile({ version: PERMISSION_RULES_VERSION, rules })
  return `${JSON.stringify(file, null, 2)}\n`
}

export async function readRules(
  path: string | null,
): Promise<{ rules: PermissionRule[]; exists: boolean }> {
  try {
    if (path) return { rules: parseRules(await readOutsideFile(path)), exists: true }
  } catch (error) {
    if (!isMissing(error)) throw error
  }
  return { rules: [], exists: false }
}

/** For files of any origin that the user picks. */
export async function importRules(path: string): Promise<PermissionRule[]> {
  if ((await stat(path)).size > MAX_PERMISSION_RULES_FILE_BYTES) {
    const limit = MAX_PERMISSION_RULES_FILE_BYTES
    throw new Error(t('errors.permissionRules.fileTooLarge', { limit }))
  }
  return parseRules(await readOutsideFile(path))
}

/** The project may come from anyone: its rules folder could be a link to somewhere else. */
const writableWorkspaceRulesPath = (folder: string) =>
  resolveInsideWorkspace(folder, workspaceRulesPath(folder), 'write')

/** A file that can't be understood may hold rules that a typo has spoilt: it is kept. */
export async function replaceRules(path: string, content: string): Promise<void> {
  await readRules(path).catch(() => setAsideSync(path))
  await writeStoreFile(path, content)
}

export async function saveWorkspaceRules(folder: string, content: string): Promise<void> {
  const path = await writableWorkspaceRulesPath(folder)
  // The project may come from anyone: its own link could lead to git's files.
  if (await isLink(path)) await replaceFile(path, content, path + temporarySuffix())
  else await replaceRules(path, content)
  // No need to warn the user of rules that they wrote themselves.
  const { permissionRulesAckWorkspaces: known } = await loadAppSettings(folder)
  if (!known.includes(folder)) {
    await saveAppSettings({ permissionRulesAckWorkspaces: [...known, folder] })
  }
}

export async function removeWorkspaceRules(folder: string): Promise<void> {
  await rm(await writableWorkspaceRulesPath(folder), { force: true })
}

interface RulesFileEntry {
  mtimeMs: number
  rules: PermissionRule[]
  /** Why the file counts for nothing. */
  error?: string
}

const rulesFileCache = new Map<string, RulesFileEntry>()

async function loadRulesFile(path: string): Promise<RulesFileEntry | undefined> {
  let mtimeMs: number
  try {
    mtimeMs = (await stat(path)).mtimeMs
  } catch {
    rulesFileCache.delete(path)
    return undefined
  }
  const cached = rulesFileCache.get(path)
  if (cached?.mtimeMs === mtimeMs) return cached
  let entry: RulesFileEntry
  try {
    entry = { mtimeMs, rules: parseRules(await readOutsideFile(path)) }
  } catch (reason) {
    const error = messageOf(reason)
    console.warn(`[vell-desktop] invalid permission rules file ${path}: ${visibleName(error)}`)
    entry = { mtimeMs, rules: [], error }
  }
  rulesFileCache.set(path, entry)
  return entry
}

export async function buildWorkspaceRulesStatus(
  folder: string | null,
): Promise<WorkspaceRulesStatus> {
  if (!folder) {
    return {
      hasWorkspaceRules: false,
      workspacePath: null,
      acknowledged: false,
      trusted: false,
      hasAllowRules: false,
    }
  }
  const [{ permissionRulesAckWorkspaces }, file] = await Promise.all([
    loadAppSettings(folder),
    loadRulesFile(workspaceRulesPath(folder)),
  ])
  return {
    hasWorkspaceRules: file !== undefined,
    workspacePath: folder,
    acknowledged: permissionRulesAckWorkspaces.includes(folder),
    trusted: workspaceTrustStore.isTrusted(folder),
    hasAllowRules: file?.rules.some(({ action }) => action === 'allow') ?? false,
  }
}
