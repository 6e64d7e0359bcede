import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { extractKeyword } from './keyword'
import { SessionTagManager } from './session-tags'

const root = mkdtempSync(join(tmpdir(), 'tags-'))
let dir: string
let tags: SessionTagManager
const open = () => new SessionTagManager(join(dir, 'tags.json'), join(dir, 'auto.json'))
const stored = (name: string) => JSON.parse(readFileSync(join(dir, name), 'utf8'))
beforeEach(() => {
  dir = mkdtempSync(join(root, 't-'))
  tags = open()
})
afterAll(() => rmSync(root, { recursive: true }))

function session(sessionId: string, prompt: string) {
  const path = join(dir, `${sessionId}.jsonl`)
  const record = { type: 'message', message: { role: 'user', content: prompt } }
  writeFileSync(path, `{"type":"session","id":"h"}\n${JSON.stringify(record)}\n`)
  return { sessionId, path }
}

test.each([
  ['Please fix the login bug in auth.cfg', 'fix'],
  ['database database migration', 'migration'],
  ['the file 12345 `parser` ```\nlexer\n``` https://x.example src/lexer.ts', null],
  ['Constructor', 'constructor'],
  ['übersetzen', 'bersetzen'],
])('the keyword of %j is %s', (prompt, keyword) => {
  expect(extractKeyword(prompt)).toBe(keyword)
})

test('a pasted token takes no longer than its length is worth', () => {
  // In quadratic time this would run for minutes.
  expect(extractKeyword(`fix ${'x'.repeat(2_000_000)}`)).toBe('fix')
})

test('tags are kept in one form, once each, and across restarts', async () => {
  await tags.setTags('constructor', [' Fix', 'fix', '#FIX', 'x'.repeat(33), '##bug', ''])
  expect(await tags.addTag('constructor', '#__proto__')).toEqual(['fix', '#bug', '__proto__'])
  expect(await tags.addTag('__proto__', 'x'.repeat(32))).toHaveLength(1)
  expect(await tags.addTag('__proto__', 'x'.repeat(33))).toHaveLength(1)
  tags = open()
  expect(await tags.getTags('toString')).toEqual([])
  expect(await tags.getTags('__proto__')).toEqual(['x'.repeat(32)])
  expect(await tags.getAllUsedTags()).toEqual(['#bug', '__proto__', 'fix', 'x'.repeat(32)])
  expect(await tags.removeTag('constructor', ' FIX ')).toEqual(['#bug', '__proto__'])
  await tags.setTags('constructor', [])
  expect(Object.keys(stored('tags.json'))).toEqual(['__proto__'])
})

test('tags added at the same moment all stay', async () => {
  const names = Array.from({ length: 20 }, (_, index) => `tag${index}`)
  await Promise.all(names.map((name) => tags.addTag('s', name)))
  expect((await open().getTags('s')).sort()).toEqual([...names].sort())
})

test('an untagged session gets one automatic tag, once', async () => {
  const planned = 'You are in read-only planning mode. Refactor?\nUser request:\nTidy the parser'
  const sessions = [
    session('a', 'fix it'),
    session('b', planned),
    session('c', 'the'),
    session('own', 'fix'),
    { sessionId: 'gone', path: join(dir, 'gone.jsonl') },
  ]
  await tags.addTag('own', 'mine')
  await tags.removeAutoTag('a')
  expect(await tags.ensureAutoTags(sessions)).toEqual({ b: 'parser' })
  await tags.addTag('b', 'mine')
  await tags.removeTag('b', 'mine')
  tags = open()
  expect(await tags.ensureAutoTags(sessions)).toEqual({})
  expect(stored('auto.json').processed).toEqual(['own', 'a', 'b', 'c'])
  session('gone', 'late words')
  await tags.forget('a')
  expect(await tags.ensureAutoTags(sessions)).toEqual({ a: 'fix', gone: 'words' })
})

test('a file that does not parse is set aside, and a failed write loses nothing', async () => {
  writeFileSync(join(dir, 'tags.json'), '{"a": ["precious"')
  mkdirSync(join(dir, 'auto.json'))
  const errors = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await tags.addTag('s', 'new')).toEqual(['new'])
  expect(stored('tags.json')).toEqual({ s: ['new'] })
  const aside = readdirSync(dir).find((name) => name.startsWith('tags.json.damaged'))
  expect(readFileSync(join(dir, aside!), 'utf8')).toContain('precious')
  errors.mockRestore()
})
