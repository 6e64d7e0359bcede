import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import {
  PERMISSION_RULES_FILE_NAME,
  validatePermissionRulesFile,
  WORKSPACE_RULES_DIR_NAME,
} from '../../../shared/settings/permission-rules'
import type { PermissionRule } from '../../../shared/types/permissions'
import { messageOf, parseJson } from '../../../shared/values'
import { linkAt } from './permission-paths'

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

export interface ReadRules {
  rules: PermissionRule[]
  /** What is wrong with each file that can't be understood: it is never taken for an empty list. */
  problems: string[]
}

function readRules(path: string | undefined, mayAllow: boolean): ReadRules {
  try {
    const rules = path ? validatePermissionRulesFile(parseJson(readText(path))).rules : []
    return { rules: rules.filter(({ action }) => mayAllow || action === 'deny'), problems: [] }
  } catch (error) {
    // The folder that a link leads to may be away for now, and the rules with it.
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT' && !linkAt(path!)
    return { rules: [], problems: isMissing ? [] : [`${path}: ${messageOf(error)}`] }
  }
}

/** The rules in force. What a workspace allows counts only once the user trusts it. */
export function readEffectiveRules(cwd: string): ReadRules {
  const { global, workspace } = ruleFiles(cwd)
  const trusted = process.env.VELL_DESKTOP_WORKSPACE_TRUSTED === '1'
  const files = [readRules(global, true), readRules(workspace, trusted)]
  return {
    rules: files.flatMap(({ rules }) => rules),
    problems: files.flatMap(({ problems }) => problems),
  }
}

/** What a repository of a linked task forbids within itself. */
export const readDenyRules = (repository: string): ReadRules =>
  readRules(ruleFiles(repository).workspace, false)
