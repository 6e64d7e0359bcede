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

/** A copy of the rules; fails when they are none. */
export const checkedRules = (rules: unknown): PermissionRule[] =>
  validatePermissionRulesFile({ version: PERMISSION_RULES_VERSION, rules }).rules

/** The content of a rules file; fails when the rules are none. */
export const formatRules = (rules: unknown): string =>
  `${JSON.stringify({ version: PERMISSION_RULES_VERSION, rules: checkedRules(rules) }, null, 2)}\n`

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

interface RulesEdit {
  rules: PermissionRule[]
  /** What the file held when the editing began. Without it, everything there is replaced. */
  basis: PermissionRule[] | undefined
}

/** The edited rules, and those that have come into the file since, by hand or with a pull. */
function contentAfter({ rules, basis }: RulesEdit, stored: PermissionRule[] = []): string {
  const known = new Set([...rules, ...(basis ?? stored)].map((rule) => JSON.stringify(rule)))
  return formatRules([...rules, ...stored.filter((rule) => !known.has(JSON.stringify(rule)))])
}

/** Undefined for a file that can't be understood. */
async function readForSave(path: string): Promise<PermissionRule[] | undefined> {
  try {
    return (await readRules(path)).rules
  } catch (error) {
    // Out of reach for now is not damaged.
    if ((error as NodeJS.ErrnoException).code) throw error
    return undefined
  }
}

export async function saveRules(path: string, edit: RulesEdit): Promise<void> {
  const stored = await readForSave(path)
  // It may hold rules that a typo has spoilt.
  if (!stored) setAsideSync(path)
  await writeStoreFile(path, contentAfter(edit, stored))
}

export async function saveWorkspaceRules(folder: string, edit: RulesEdit): Promise<void> {
  const path = await writableWorkspaceRulesPath(folder)
  if (await isLink(path)) {
    // The project may come from anyone: its own link could lead to git's files.
    const content = contentAfter(edit, await readForSave(path))
    await replaceFile(path, content, path + temporarySuffix())
  } else await saveRules(path, edit)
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
