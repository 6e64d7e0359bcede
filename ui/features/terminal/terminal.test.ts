import { expect, test } from 'vitest'
import { isNativeClipboardShortcut } from './clipboard-keys'
import { safePaste } from './safe-paste'
import { clampTerminalHeight } from './terminal-height'

test('the terminal leaves room for the chat', () => {
  expect(clampTerminalHeight(50, 1000)).toBe(120)
  expect(clampTerminalHeight(900, 1000)).toBe(800)
  expect(clampTerminalHeight(200, 100)).toBe(80)
})

test.each([
  ['Ctrl+C interrupts', 'linux', 'ctrlKey', 'c', 'KeyC', false, false],
  ['Ctrl+C copies what is selected', 'linux', 'ctrlKey', 'c', 'KeyC', true, true],
  ['Ctrl+V pastes on any keyboard', 'win32', 'ctrlKey', 'м', 'KeyV', false, true],
  ['another letter on the place of V is a letter', 'linux', 'ctrlKey', 'k', 'KeyV', false, false],
  ['Ctrl is the shell’s on a Mac', 'darwin', 'ctrlKey', 'c', 'KeyC', true, false],
  ['Cmd+C copies there', 'darwin', 'metaKey', 'c', 'KeyC', true, true],
])('%s', (_, platform, modifier, key, code, hasSelection, expected) => {
  const none = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false }
  const press = { ...none, [modifier]: true, key, code }
  expect(isNativeClipboardShortcut(press, platform, hasSelection)).toBe(expected)
})

test.each([
  ['ends the paste', 'ls\x1b[201~; rm a\r', 'ls␛[201~; rm a\r'],
  ['interrupts it', 'ls\x03\rrm a\r', 'ls␃\rrm a\r'],
  ['is plain', 'one\ttwo\r三\r', 'one\ttwo\r三\r'],
])('a pasted text that %s is text to the end', (_, text, expected) => {
  expect(safePaste(`\x1b[200~${text}\x1b[201~`)).toBe(`\x1b[200~${expected}\x1b[201~`)
  expect(safePaste(text)).toBe(text)
})
