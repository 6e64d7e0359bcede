import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS, normalizeSkillGroups, normalizeStoredSettings } from './app-settings'

test.each([
  ['vellExecutablePath', 5, 'vell'],
  ['defaultModel', {}, null],
  ['vellEngine', 'other', 'auto'],
  ['vellEngine', 'qor', 'qor'],
  ['chatWidth', 3, 'normal'],
  ['permissionMode', 'all', 'ask-edits'],
  ['uiFontFamily', '  Inter ', 'Inter'],
  ['uiFontFamily', 5, ''],
  ['defaultThinkingLevel', '  ', null],
  ['defaultThinkingLevel', ' high ', ' high '],
  ['language', 'xx', 'zh-Hans'],
  ['language', 'EN', 'zh-Hans'],
  ['language', 7, 'zh-Hans'],
  ['language', 'en', 'en'],
  ['language', 'system', 'system'],
  ['voiceModel', 'unknown', null],
  ['voiceModel', 'whisper-base', 'whisper-base'],
  ['unknownKey', [1], [1]],
])('a stored %s of %j loads as %j', (key, stored, loaded) => {
  const settings = normalizeStoredSettings({ [key]: stored }, ['en', 'zh-Hans'])
  expect(settings).toEqual({ ...DEFAULT_SETTINGS, [key]: loaded })
})

test('skill groups keep distinct ids, short names and each skill once', () => {
  const groups = normalizeSkillGroups([
    { id: 'a', name: ' ' },
    { id: 'a', name: `${'x'.repeat(59)} yyy`, skills: ['one', '', 3, 'two'], collapsed: 1 },
    { id: 'a', name: 'again', skills: ['three'] },
    null,
    { id: 'b', name: 'B', skills: ['two', 'three'], collapsed: true },
  ])
  expect(groups).toEqual([
    { id: 'a', name: 'x'.repeat(59), skills: ['one', 'two'], collapsed: false },
    { id: 'b', name: 'B', skills: ['three'], collapsed: true },
  ])
})
