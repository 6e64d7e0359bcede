import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { writeJson } from '../../resources/agent-extensions/src/files'
import { replaceFile } from './replace-file'
import { swapFolder } from './swap-folder'

/** Imitates a scanner on Windows that has the file open for so many attempts. */
const scanner = vi.hoisted(() => ({
  attempts: 0,
  guard:
    <T>(rename: (from: string, to: string) => T) =>
    (from: string, to: string) => {
      if (scanner.attempts-- > 0) throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
      return rename(from, to)
    },
}))
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, renameSync: scanner.guard(fs.renameSync) }
})
vi.mock('node:fs/promises', async (original) => {
  const fs = await original<typeof import('node:fs/promises')>()
  return { ...fs, rename: scanner.guard(fs.rename) }
})

let folder: string
const path = (...names: string[]) => join(folder, ...names)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'busy-'))
  mkdirSync(path('store'))
  writeFileSync(path('store', 'file'), 'old')
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  return () => {
    platform.mockRestore()
    rmSync(folder, { recursive: true })
  }
})

const save = () => replaceFile(path('store', 'file'), 'new', path('store', 'file.tmp'))

test.each([
  ['a save', save],
  ["an extension's write", () => writeJson(path('store', 'file'), 'new')],
  [
    'the swap of a folder',
    () => {
      mkdirSync(path('next'))
      writeFileSync(path('next', 'file'), 'new')
      swapFolder(path('next'), path('store'), path('backup'))
    },
  ],
])('%s waits for a file that is open elsewhere', async (_, write) => {
  scanner.attempts = 3
  await write()
  expect(readFileSync(path('store', 'file'), 'utf8')).toContain('new')
})

test('a file that stays busy fails the save and is left as it was', async () => {
  scanner.attempts = Number.POSITIVE_INFINITY
  await expect(save()).rejects.toThrow('EPERM')
  expect(readdirSync(path('store'))).toEqual(['file'])
  expect(readFileSync(path('store', 'file'), 'utf8')).toBe('old')
})
