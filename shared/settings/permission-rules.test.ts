/*
 * Checks that a valid rules file comes back equal and that each kind of fault is refused with its
 * exact message.
 */
import { expect, test } from 'vitest'
import { validatePermissionRulesFile } from './permission-rules'

const rules = (...list: unknown[]) => ({ version: 1, rules: list })

test('keeps valid rules as they are', () => {
  // An empty match and a tool of one space both pass: only an empty tool name is refused, and
  // nothing is trimmed.
  const file = rules({ action: 'deny', tool: 'bash', match: '' }, { action: 'allow', tool: ' ' })
  expect(validatePermissionRulesFile(file)).toEqual(file)
})

test.each([
  [[], 'permission rules must be a JSON object'],
  [{ ...rules(), name: 'x' }, 'unknown key "name" in permission rules file'],
  [{ version: '1', rules: [] }, 'unsupported permission rules version (expected 1)'],
  [{ version: 1, rules: {} }, '"rules" must be an array'],
  [rules({ action: 'allow', tool: 'a' }, null), 'rule 2 must be an object'],
  [rules({ action: 'allow', tool: 'a', path: 'b' }), 'unknown key "path" in rule 1'],
  [rules({ action: 'ask', tool: 'a' }), 'rule 1: action must be "allow" or "deny"'],
  [rules({ action: 'deny', tool: '' }), 'rule 1: tool must be a non-empty string'],
  [rules({ action: 'deny', tool: 'bash', match: null }), 'rule 1: match must be a string'],
])('refuses %j', (file, message) => {
  // With an Error, toThrow compares the whole message; with a string, any part of it would do.
  expect(() => validatePermissionRulesFile(file)).toThrow(new Error(message))
})
