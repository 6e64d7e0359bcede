import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { AppLog, parseLogLines } from './app-log'

let logPath: string
beforeEach(async () => {
  logPath = join(await mkdtemp(join(tmpdir(), 'app-log-')), 'deep', 'app-log.jsonl')
})
const open = () => new AppLog({ logPath, now: () => 1, flushDelayMs: 60_000 })
const written = async () => parseLogLines(await readFile(logPath, 'utf8')).map((e) => e.message)

test('a new run starts from the tail of the last one and skips broken lines', async () => {
  const first = open()
  for (let i = 0; i <= 200; i++) first.info('app', `m${i}`)
  first.flushSync()
  await writeFile(logPath, '{"ts":1,"level":"debug","scope":"a","message":"x"}\n{ half\n', {
    flag: 'a',
  })
  const second = open()
  second.warn('app', 'new', { a: 1 })
  const recent = await second.getRecent()
  expect(recent).toHaveLength(200)
  expect(recent[0]?.message).toBe('m2')
  expect(recent.at(-1)).toEqual({
    ts: 1,
    level: 'warn',
    scope: 'app',
    message: 'new',
    detail: '{"a":1}',
  })
})

test('each entry is written once', async () => {
  const log = open()
  log.info('app', 'a')
  log.flushSync()
  log.info('app', 'b')
  log.flushSync()
  log.flushSync()
  expect(await written()).toEqual(['a', 'b'])
})

test('no password in an address gets into the log', async () => {
  const log = open()
  const address = 'https://ann:secret@example.com/notes'
  log.warn('packages', `Could not install ${address}`, new Error(`git fetch ${address}`))
  log.flushSync()
  expect(await written()).toEqual(['Could not install https://example.com/notes'])
  expect(await readFile(logPath, 'utf8')).not.toContain('secret')
})

test('entries go out by themselves, those that could not be written with a later write', async () => {
  const folder = dirname(logPath)
  await writeFile(folder, 'in the way')
  const failure = vi.spyOn(console, 'error').mockReturnValue()
  const log = new AppLog({ logPath, flushDelayMs: 10 })
  log.info('app', 'a')
  await expect.poll(() => failure.mock.calls.length).toBe(1)
  await rm(folder)
  log.info('app', 'b')
  await expect.poll(() => written().catch(() => [])).toEqual(['a', 'b'])
  failure.mockRestore()
})

test('a write cut short leaves neither half a line nor an entry twice', async () => {
  const failure = vi.spyOn(console, 'error').mockReturnValue()
  /** What still fits on the disk of an append that fails. */
  const fullDisk = { text: null as string | null }
  const fs = await import('node:fs')
  vi.resetModules()
  vi.doMock('node:fs', () => ({
    ...fs,
    appendFileSync: (file: number, data: string) => {
      fs.appendFileSync(file, fullDisk.text ?? data)
      if (fullDisk.text !== null) throw Object.assign(new Error('no space'), { code: 'ENOSPC' })
    },
  }))
  const { AppLog } = await import('./app-log')
  vi.doUnmock('node:fs')
  const log = new AppLog({ logPath, now: () => 1 })
  log.info('app', 'a')
  log.flushSync()
  await writeFile(logPath, '{"ts":1,"level":"in', { flag: 'a' })
  log.info('app', 'b')
  for (const part of ['half', 'more']) {
    fullDisk.text = part
    log.flushSync()
  }
  expect(failure).toHaveBeenCalledOnce()
  fullDisk.text = null
  log.flushSync()
  expect(await written()).toEqual(['a', 'b'])
  expect(await readFile(logPath, 'utf8')).not.toContain('half')
  failure.mockRestore()
})

test('only a file above the limit is rotated', async () => {
  const log = open()
  log.info('app', 'a')
  log.flushSync()
  await writeFile(logPath, ' '.repeat(524_288))
  log.info('app', 'b')
  log.flushSync()
  expect(await written()).toEqual(['b'])
  log.info('app', 'c')
  log.flushSync()
  expect(await written()).toEqual(['c'])
  expect(await readFile(`${logPath}.1`, 'utf8')).toContain('"b"')
})
