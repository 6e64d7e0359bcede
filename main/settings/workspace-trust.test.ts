/*
 * Exercises the trust store on real files in a new temporary folder for each test. A second store
 * built on the same path stands for the next start of the program, so its answers show what
 * reached the disk. The cases cover ordinary saving, content that can't be used, and a save that
 * fails at first and succeeds on the timed retry.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { eventually } from '../../test/eventually'
import { WorkspaceTrustStore } from './workspace-trust'

let dir: string
let path: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'trust-'))
  path = join(dir, 'data', 'trusted.json')
})
afterEach(() => rmSync(dir, { recursive: true }))

test('trust outlives the run and covers every spelling of a folder', async () => {
  const store = new WorkspaceTrustStore(path)
  await store.trust('/work/app/')
  await store.trust('/work/./app')
  expect(readFileSync(path, 'utf8')).toBe('[\n  "/work/app"\n]')
  const next = new WorkspaceTrustStore(path)
  expect(next.isTrusted('/work/app')).toBe(true)
  expect(next.isTrusted('/work/app/sub')).toBe(false)
  await next.revoke('/work/app')
  expect(new WorkspaceTrustStore(path).isTrusted('/work/app')).toBe(false)
})

test.each(['{"a":1}', '["/work/a"'])(
  'a damaged list %s trusts nobody and is kept aside',
  async (text) => {
    // Directly in dir, because the data folder of the default path doesn't exist yet and
    // writeFileSync wouldn't create it.
    path = join(dir, 'trusted.json')
    writeFileSync(path, text)
    const store = new WorkspaceTrustStore(path)
    expect(store.isTrusted('/work/a')).toBe(false)
    await store.trust('/b')
    expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual(['/b'])
    const aside = readdirSync(dir).find((name) => name.includes('damaged'))
    expect(readFileSync(join(dir, aside ?? ''), 'utf8')).toBe(text)
  },
)

test('trust that cannot be saved holds for this run, and is saved once it can be', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const report = vi.spyOn(console, 'error').mockImplementation(() => {})
  // With a plain file as its parent the path can be neither read nor written, and such a failed
  // read doesn't count as damage.
  writeFileSync(join(dir, 'data'), 'a file where the folder should be')
  const store = new WorkspaceTrustStore(path)
  await store.trust('/a')
  expect(store.isTrusted('/a')).toBe(true)
  expect(report).toHaveBeenCalledWith('Failed to save trusted workspaces:', expect.anything())
  rmSync(join(dir, 'data'))
  vi.advanceTimersByTime(30_000)
  // The retry is still writing when the clock jump returns, so its result is polled for with the
  // real setTimeout back in place.
  vi.useRealTimers()
  await eventually(() => expect(new WorkspaceTrustStore(path).isTrusted('/a')).toBe(true))
})
