import { expect, test } from 'vitest'
import {
  captureShortcut,
  formatShortcut,
  isLetterKey,
  type KeyPress,
  matchesShortcut,
  releasesShortcut,
} from './shortcuts'

/** "Ctrl Shift KeyK" as the event of that key press. */
function press(keys: string, more: Partial<KeyPress> = {}): KeyPress {
  const parts = keys.split(' ')
  const code = parts.at(-1) ?? ''
  return {
    code,
    key: code.replace(/^(Key|Digit)/, ''),
    ctrlKey: parts.includes('Ctrl'),
    metaKey: parts.includes('Meta'),
    altKey: parts.includes('Alt'),
    shiftKey: parts.includes('Shift'),
    isComposing: false,
    keyCode: 0,
    ...more,
  }
}

test.each([
  ['Meta KeyK', 'Mod+K', 'darwin', true],
  ['Meta Shift KeyK', 'Mod+K', 'darwin', false],
  ['Ctrl KeyK', 'Mod+K', 'darwin', false],
  ['Ctrl KeyK', 'Mod+K', 'linux', true],
  ['Ctrl Backquote', 'Ctrl+Backquote', 'darwin', true],
  ['Ctrl KeyK', null, 'linux', false],
])('%s fires %s on %s: %s', (keys, binding, platform, expected) => {
  expect(matchesShortcut(press(keys), binding, platform)).toBe(expected)
})

test('keys of an input method never fire', () => {
  expect(matchesShortcut(press('Ctrl KeyK', { isComposing: true }), 'Mod+K', 'linux')).toBe(false)
  expect(matchesShortcut(press('Ctrl KeyK', { keyCode: 229 }), 'Mod+K', 'linux')).toBe(false)
  expect(captureShortcut(press('Ctrl KeyK', { keyCode: 229 }), 'linux')).toBeNull()
})

test.each([
  ['Meta Shift KeyK', 'darwin', 'Mod+Shift+K'],
  ['Ctrl KeyK', 'darwin', 'Ctrl+K'],
  ['Ctrl KeyK', 'linux', 'Mod+K'],
  ['Meta KeyK', 'linux', 'Meta+K'],
  ['Ctrl Meta Alt Digit1', 'linux', 'Ctrl+Meta+Alt+1'],
  ['Alt KeyK', 'linux', null],
  ['Ctrl Space', 'linux', null],
])('%s on %s is recorded as %s', (keys, platform, binding) => {
  expect(captureShortcut(press(keys), platform)).toBe(binding)
})

test('another layout gives letters by place and other keys by character', () => {
  const french = press('Ctrl KeyQ', { key: 'a' })
  expect(captureShortcut(french, 'linux')).toBe('Mod+Q')
  expect(captureShortcut(press('Ctrl IntlBackslash', { key: '/' }), 'linux')).toBe('Mod+Slash')
})

test.each([
  ['ControlLeft', 'Control', true],
  ['ShiftLeft', 'Shift', true],
  ['KeyT', 't', true],
  ['AltLeft', 'Alt', false],
])('letting go of %s ends a held Mod+Shift+T: %s', (code, key, expected) => {
  expect(releasesShortcut({ code, key }, 'Mod+Shift+T', 'win32')).toBe(expected)
})

test('a binding is shown in the words of the platform', () => {
  expect(formatShortcut('Mod+Shift+Comma', 'darwin')).toBe('Cmd+Shift+,')
  expect(formatShortcut('Mod+Shift+Comma', 'linux')).toBe('Ctrl+Shift+,')
})

test.each([
  ['Cyrillic', 'KeyP', 'з', true],
  ['Dvorak', 'KeyP', 'l', false],
  ['Dvorak', 'KeyR', 'p', true],
  ['Colemak', 'KeyP', ';', false],
])('on a %s keyboard, whether %s is the fixed key "p"', (_, code, key, expected) => {
  expect(isLetterKey({ code, key }, 'p')).toBe(expected)
})
