import { expect, test } from 'vitest'
import { t } from '../../i18n'
import { editStats, parseEdits } from './edit-blocks'
import {
  extractArg,
  toolCallAim,
  toolCallFile,
  toolCallLabel,
  toolCallSource,
  toolKind,
} from './tool-vocabulary'
import { splitReadTruncationNote } from './truncation-note'

test.each([
  ['Bash', 'run'],
  ['web_search', 'search'],
  ['http_get', 'fetch'],
  ['apply_patch', 'edit'],
  ['create_directory', 'write'],
  ['lsp', 'list'],
  ['locate', 'read'],
  ['think', undefined],
])('%s is of the kind %s', (name, kind) => expect(toolKind(name)).toBe(kind))

test.each([
  ['read', { path: '/a/b/c.ts' }, 'Read c.ts'],
  ['read', { path: 'src\\folder\\' }, 'Read folder'],
  ['read', { path: '///' }, 'Read ///'],
  ['read', { path: ' ', file: 'x.md' }, 'Read x.md'],
  ['read', 'not JSON', 'Read a file'],
  ['read', ['path'], 'Read a file'],
  ['bash', { command: 'ls' }, 'Ran a command'],
  ['grep', { pattern: 'x'.repeat(61) }, `Searched ${'x'.repeat(59)}…`],
  ['grep', { pattern: 'x'.repeat(60) }, `Searched ${'x'.repeat(60)}`],
  ['think', { path: 'a' }, 'think'],
])('%s with %j is labelled "%s"', (name, args, label) => {
  expect(toolCallLabel(name, typeof args === 'string' ? args : JSON.stringify(args), t)).toBe(label)
})

test('a call that has not done its work says what it is to do', () => {
  expect(toolCallAim('write', '{"path":"src/a.ts"}', t)).toBe('Write file · a.ts')
  expect(toolCallAim('think', '{}', t)).toBe('think')
})

test('a command names its call in full, others go by their label', () => {
  expect(toolCallSource('bash', '{"command":"","cmd":" npm test "}', t)).toBe(' npm test ')
  expect(toolCallSource('bash', '{}', t)).toBe('Ran a command')
  expect(toolCallFile('ls', '{"dir":"src"}')).toBe('src')
  expect(toolCallFile('grep', '{"path":"src"}')).toBeUndefined()
  expect(extractArg('run', '{"command":"x"}')).toBeUndefined()
})

test.each([
  [
    {
      edits: [
        { oldText: 'a\nb', newText: 'c\nd' },
        { old_str: '', after: 'x' },
      ],
    },
    3,
    2,
  ],
  [{ edits: [{ oldText: 'only' }, null], old_string: '', new_string: 'a\n' }, 2, 0],
  [{ before: 'a' }, undefined, undefined],
  ['[', undefined, undefined],
])('the changes of %j are counted', (args, added, removed) => {
  const blocks = parseEdits(typeof args === 'string' ? args : JSON.stringify(args))
  expect(blocks && editStats(blocks)).toEqual(added === undefined ? undefined : { added, removed })
})

test.each([
  [
    'a\n\nb\n \n\n[12 more lines in file. Use offset=3]\n',
    'a\n\nb',
    '[12 more lines in file. Use offset=3]',
  ],
  ['a\n[1 more line in file]', 'a', '[1 more line in file]'],
  ['[1 more line in file]', '', '[1 more line in file]'],
  ['a\n[1 more line in files]', 'a\n[1 more line in files]', undefined],
  ['\n\n', '\n\n', undefined],
])('a read result %j ends with its note', (text, code, note) => {
  expect(splitReadTruncationNote(text)).toEqual({ code, note })
})
