import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import {
  PERMISSION_RULES_FILE_NAME,
  validatePermissionRulesFile,
  WORKSPACE_RULES_DIR_NAME,
} from '../../../shared/settings/permission-rules'
import type { PermissionRule } from '../../../shared/types/permissions'
import { parseJson } from '../../../shared/values'

export function ruleFiles(cwd: string): { global: string | undefined; workspace: string } {
  return {
    global: process.env.VELL_DESKTOP_PERMISSION_RULES_PATH,
    workspace: join(cwd, WORKSPACE_RULES_DIR_NAME, PERMISSION_RULES_FILE_NAME),
  }
}

const MAX_FILE_BYTES = 4 * 1024 * 1024

/** A repository can hold a link to a file without end under this name. */
function readText(path: string): string {
  const stats = statSync(path)
  if (!stats.isFile() || stats.size > MAX_FILE_BYTES) throw new Error('no rules file')
  return readFileSync(path, 'utf8')
}

/** No file means no rules; a file that can't be understood is an error, never an empty list. */
function readRules(path: string | undefined): PermissionRule[] {
  if (!path) return []
  try {
    return validatePermissionRulesFile(parseJson(readText(path))).rules
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw new Error(`${path}: ${error instanceof Error ? error.message : error}`)
  }
}

/** The rules in force. What a workspace allows counts only once the user trusts it. */
export function readEffectiveRules(cwd: string): PermissionRule[] {
  const files = ruleFiles(cwd)
  const trusted = process.env.VELL_DESKTOP_WORKSPACE_TRUSTED === '1'
  const ofWorkspace = readRules(files.workspace)
  return [
    ...readRules(files.global),
    ...ofWorkspace.filter((rule) => trusted || rule.action === 'deny'),
  ]
}
