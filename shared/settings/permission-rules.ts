/*
 * Checks parsed JSON against the form of a rules file and builds a new object from it. The outer
 * record is checked first, then each entry goes through validateRule, which throws at its first
 * fault, so one bad rule refuses the whole file. Both levels look for keys outside their list
 * before they look at values.
 */
import { truncateTitle } from '../prompts/session-preview'
import { visibleName } from '../text/visible-text'
import type { PermissionRule, PermissionRulesFile } from '../types/permissions'
import { isRecord } from '../values'

export const PERMISSION_RULES_VERSION = 1
export const PERMISSION_RULES_FILE_NAME = 'permission-rules.json'
export const WORKSPACE_RULES_DIR_NAME = '.vell-desktop'

const FILE_KEYS = ['version', 'rules']
const RULE_KEYS = ['action', 'tool', 'match']

const MAX_SHOWN_KEY_CHARS = 40

/** As it may stand in a question to the user: the file may come from anyone, and hold anything. */
function unknownKey(record: object, known: string[]): string | undefined {
  // The empty string can be a key too, so "none found" is told by undefined, here and in the
  // callers, and not by a falsy value.
  const key = Object.keys(record).find((name) => !known.includes(name))
  return key === undefined ? undefined : visibleName(truncateTitle(key, MAX_SHOWN_KEY_CHARS))
}

function validateRule(rule: unknown, number: number): PermissionRule {
  if (!isRecord(rule)) throw new Error(`rule ${number} must be an object`)
  const extra = unknownKey(rule, RULE_KEYS)
  if (extra !== undefined) throw new Error(`unknown key "${extra}" in rule ${number}`)
  const { action, tool, match } = rule
  if (action !== 'allow' && action !== 'deny') {
    throw new Error(`rule ${number}: action must be "allow" or "deny"`)
  }
  if (typeof tool !== 'string' || !tool) {
    throw new Error(`rule ${number}: tool must be a non-empty string`)
  }
  // An absent match stays absent in the copy. Once the key is there its value must be a string, so
  // an explicit undefined or null is refused.
  if (!('match' in rule)) return { action, tool }
  if (typeof match !== 'string') throw new Error(`rule ${number}: match must be a string`)
  return { action, tool, match }
}

/** A copy of the content of a rules file with nothing but what belongs there; fails on the rest. */
export function validatePermissionRulesFile(data: unknown): PermissionRulesFile {
  if (!isRecord(data)) throw new Error('permission rules must be a JSON object')
  const extra = unknownKey(data, FILE_KEYS)
  if (extra !== undefined) throw new Error(`unknown key "${extra}" in permission rules file`)
  if (data.version !== PERMISSION_RULES_VERSION) {
    throw new Error('unsupported permission rules version (expected 1)')
  }
  if (!Array.isArray(data.rules)) throw new Error('"rules" must be an array')
  // Messages count rules from 1: a fault at index 1 is reported as "rule 2".
  return {
    version: PERMISSION_RULES_VERSION,
    rules: data.rules.map((rule, index) => validateRule(rule, index + 1)),
  }
}
