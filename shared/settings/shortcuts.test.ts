/*
 * Pins how bindings are parsed and put in canonical order, how they become accelerators, which
 * clashes are reported on each platform, and how a stored map is read back.
 */
import { describe, expect, test } from 'vitest'
import {
  DEFAULT_KEYBOARD_SHORTCUTS,
  normalizeKeyboardShortcuts,
  parseShortcut,
  shortcutAccelerator,
  shortcutProblem,
} from './shortcuts'

test.each([
  ['Ctrl+K', 'Ctrl+K'],
  ['Mod+Alt+F12', 'Mod+Alt+F12'],
  ['Ctrl+Meta+Quote', 'Ctrl+Meta+Quote'],
  ['Shift+Mod+K', 'Mod+Shift+K'],
  ['K', null],
  ['Shift+Alt+K', null],
  ['Mod+Ctrl+K', null],
  ['Mod+Meta+K', null],
  ['Ctrl+Ctrl+K', null],
  ['ctrl+K', null],
  ['Ctrl+k', null],
  ['Ctrl+F13', null],
  ['Ctrl+', null],
  ['Ctrl+Space', null],
  [null, null],
])('%s reads as %s', (binding, canonical) => {
  // A refused binding stays null here, so it can't be mistaken for an empty string.
  expect(parseShortcut(binding)?.join('+') ?? null).toBe(canonical)
})

test.each([
  ['Ctrl+Backquote', 'Control+`'],
  ['Mod+Shift+Comma', 'CommandOrControl+Shift+,'],
  ['Meta+Alt+F5', 'Super+Alt+F5'],
  ['F5', null],
])('the system knows %s as %s', (binding, accelerator) => {
  expect(shortcutAccelerator(binding)).toBe(accelerator)
})

describe('problems', () => {
  // commandPalette comes after sidebar in the defaults, so it is at fault although sidebar is what
  // changed. On linux its Mod+K resolves to Ctrl+K and clashes; on darwin it becomes Meta+K and
  // doesn't.
  const duplicate = { kind: 'duplicate', action: 'commandPalette', other: 'sidebar' }
  // Ctrl+P is reserved, so Mod+P hits it on win32 but turns into Meta+P on darwin.
  const reserved = { kind: 'reserved', action: 'diff' }
  test.each([
    ['linux', {}, null],
    ['darwin', {}, null],
    ['linux', { sidebar: 'Ctrl+K' }, duplicate],
    ['darwin', { sidebar: 'Ctrl+K' }, null],
    ['win32', { diff: 'Mod+P' }, reserved],
    ['darwin', { diff: 'Mod+P' }, null],
    ['linux', { diff: 'Mod+Shift+P' }, { kind: 'duplicate', action: 'notes', other: 'diff' }],
    ['linux', { diff: null, files: null }, null],
    ['linux', { globalDictation: undefined }, { kind: 'invalid', action: 'globalDictation' }],
  ])('on %s with %o: %o', (platform, change, problem) => {
    // The change is spread last, so an explicit undefined replaces the default and counts as
    // invalid, while null means unbound.
    expect(shortcutProblem({ ...DEFAULT_KEYBOARD_SHORTCUTS, ...change }, platform)).toEqual(problem)
  })
})

test('a stored map keeps what can be read, the defaults fill the rest', () => {
  // One of each case: parts out of order, an action switched off, an unreadable binding and an
  // action that doesn't exist.
  const stored = { diff: 'Shift+Mod+G', files: null, review: 'nonsense', unknown: 'Mod+J' }
  expect(normalizeKeyboardShortcuts(stored)).toEqual({
    ...DEFAULT_KEYBOARD_SHORTCUTS,
    diff: 'Mod+Shift+G',
    files: null,
  })
  expect(normalizeKeyboardShortcuts([])).toEqual(DEFAULT_KEYBOARD_SHORTCUTS)
})
