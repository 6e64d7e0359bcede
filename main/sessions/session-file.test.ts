import { appendFileSync, mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { inspectSessionContent, readSessionEntries, readSessionEntriesTail } from './session-file'
import {
  readFirstUserMessage,
  readSessionMetadata,
  readSessionMetadataCached,
} from './session-metadata'

let dir: string
let files = 0
beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'sessions-'))
})
afterAll(() => rmSync(dir, { recursive: true }))

const session = (...lines: (object | string)[]) => {
  const path = join(dir, `${++files}.jsonl`)
  const text = lines.map((line) => (typeof line === 'string' ? line : JSON.stringify(line)))
  writeFileSync(path, text.map((line) => `${line}\n`).join(''))
  return path
}
const header = { type: 'session', id: 's1', cwd: '/work', parentSession: '/old.jsonl' }
const named = (name: string) => ({ type: 'session_info', name })
const user = (content: unknown) => ({ type: 'message', message: { role: 'user', content } })
const answer = (bytes: number) => ({
  type: 'message',
  message: { role: 'assistant', content: 'x'.repeat(bytes) },
})
const settings = [
  { type: 'model_change' },
  { type: 'thinking_level_change' },
  { type: 'label' },
  named('n'),
  { type: 'title', title: 't' },
  { type: 'custom', customType: 'session_exit' },
]

test.each([
  ['a header and settings', [header, ...settings], 'empty'],
  ['another custom record', [header, { type: 'custom', customType: 'note' }], 'non-empty'],
  ['a record without a type', [header, { a: 1 }], 'non-empty'],
  ['a broken line', [header, '{"type":"mess'], 'unknown'],
  ['no header', settings, 'unknown'],
  ['nothing at all', [], 'unknown'],
])('a file with %s', async (_, lines, state) => {
  const path = session(...lines)
  expect(await inspectSessionContent(path)).toBe(state)
  expect((await readSessionMetadata(path)).contentState).toBe(state)
})

test('a file that ends in the zeros of a lost disk cache is not taken for empty', async () => {
  const path = session(header)
  truncateSync(path, 70 * 1024 * 1024)
  expect(await inspectSessionContent(path)).toBe('unknown')
  expect((await readSessionMetadata(path)).header?.id).toBe('s1')
})

test('a missing file fails nobody', async () => {
  const path = join(dir, 'none')
  expect(await inspectSessionContent(path)).toBe('unknown')
  expect(await readSessionMetadata(path)).toEqual({
    header: null,
    name: null,
    preview: null,
    contentState: 'unknown',
  })
  expect(await readSessionEntries(path, 10)).toBeNull()
  expect(await readSessionEntriesTail(path, 10)).toBeNull()
  expect(await readFirstUserMessage(path)).toBeNull()
})

test('header, name and preview of a small file', async () => {
  const path = session(
    { type: 'title', title: 'Titled' },
    header,
    named('First'),
    user([{ type: 'text', text: ' Hello\n' }, { type: 'image' }, { type: 'text', text: 'there' }]),
    named('Second'),
  )
  expect(await readSessionMetadata(path)).toEqual({
    header: { id: 's1', cwd: '/work', parentSession: '/old.jsonl' },
    name: 'Second',
    preview: 'Hello there',
    contentState: 'non-empty',
  })
  const cleared = session({ type: 'title', title: 'Titled' }, header, named('First'), named(' '))
  expect((await readSessionMetadata(cleared)).name).toBe('Titled')
})

test.each([
  ['😀'.repeat(121), `${'😀'.repeat(120)}…`],
  ['x'.repeat(120), 'x'.repeat(120)],
  ['You are in read-only planning mode.\nRules.\nUser request:\n Do  it \n', 'Do it'],
  [
    'You are in read-only planning mode. User request: ',
    'You are in read-only planning mode. User request:',
  ],
])('preview %#', async (text, preview) => {
  expect((await readSessionMetadata(session(header, user(text)))).preview).toBe(preview)
})

test('a large file is named by its last name record, wherever that stands', async () => {
  const big = answer(600_000)
  const nameOf = async (...lines: object[]) => (await readSessionMetadata(session(...lines))).name
  expect(await nameOf(header, big, named('Middle'), big)).toBe('Middle')
  expect(await nameOf({ type: 'title', title: 'Title' }, header, big, named('Middle'), big)).toBe(
    'Title',
  )
  expect(await nameOf(header, named('Head'), big, named('Tail'))).toBe('Tail')
  expect(await nameOf(header, named('Head'), big, named(''))).toBeNull()
})

test('a large file that grows is named by what came last', async () => {
  const path = session(header, answer(1_500_000), named('First'), answer(1_500_000))
  const nameNow = async () => (await readSessionMetadata(path)).name
  expect(await nameNow()).toBe('First')
  const add = (...lines: object[]) =>
    appendFileSync(path, lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  add(answer(10))
  expect(await nameNow()).toBe('First')
  add(named(''), answer(1_500_000))
  expect(await nameNow()).toBeNull()
})

test('a large file whose first message has no text previews a later one', async () => {
  const path = session(header, user([{ type: 'image' }]), answer(300_000), user('Later'))
  expect((await readSessionMetadata(path)).preview).toBe('Later')
  expect(await readFirstUserMessage(path)).toBe('Later')
})

test('line separators that JSON allows inside a text do not end the line', async () => {
  const path = session(header, { type: 'label', note: 'a\u2028b\u2029c' })
  expect(await inspectSessionContent(path)).toBe('empty')
})

test('entries are read whole or from the end, within the cap', async () => {
  const path = session({ n: 1 }, '[1]', 'broken', { n: 2 }, { n: 3 })
  const size = '{"n":1}\n[1]\nbroken\n{"n":2}\n{"n":3}\n'.length
  expect(await readSessionEntries(path, size)).toEqual([{ n: 1 }, { n: 2 }, { n: 3 }])
  expect(await readSessionEntries(path, size - 1)).toBeNull()
  expect(await readSessionEntriesTail(path, size)).toHaveLength(3)
  expect(await readSessionEntriesTail(path, size - 1)).toEqual([{ n: 2 }, { n: 3 }])
  expect(await readSessionEntriesTail(path, 5)).toEqual([])
})

test('a record nested ten thousand deep comes without its depths', async () => {
  const deep = `${'{"a":'.repeat(10_000)}1${'}'.repeat(10_000)}`
  const path = session(header, `{"type":"message","message":${deep}}`, user('after'))
  const entries = await readSessionEntries(path, 1e6)
  expect(entries).toHaveLength(3)
  const text = JSON.stringify(entries![1])
  expect(text).toContain('nested too deeply')
  expect(text.split('"a"')).toHaveLength(500)
})

test('metadata is read again only when the file changed', async () => {
  const path = session(header, user('One'))
  const first = await readSessionMetadataCached(path, 1)
  writeFileSync(path, `${JSON.stringify(user('Two'))}\n`)
  expect(await readSessionMetadataCached(path, 1)).toBe(first)
  expect((await readSessionMetadataCached(path, 2)).preview).toBe('Two')
})
