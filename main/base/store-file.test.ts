import { spawnSync } from 'node:child_process'
import { mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { setAsideSync, writeStoreFile } from './store-file'

const folder = () => mkdtemp(join(tmpdir(), 'store-file-'))

test('writes to one file land in call order and leave nothing else behind', async () => {
  const dir = await folder()
  const path = join(dir, 'deep', 'a.json')
  await Promise.all(
    Array.from({ length: 30 }, (_, i) => writeStoreFile(path, 'x'.repeat((30 - i) * 10_000) + i)),
  )
  expect((await readFile(path, 'utf8')).endsWith('x29')).toBe(true)
  expect(await readdir(join(dir, 'deep'))).toEqual(['a.json'])
})

test('a failed write rejects, keeps no temporary file and does not block the next', async () => {
  const dir = await folder()
  const path = join(dir, 'a.json')
  await writeStoreFile(path, 'old')
  const blocked = join(path, 'below-a-file.json')
  await expect(writeStoreFile(blocked, 'new')).rejects.toThrow()
  await writeStoreFile(path, 'newer')
  expect(await readFile(path, 'utf8')).toBe('newer')
  expect(await readdir(dir)).toEqual(['a.json'])
})

test('the next process clears away what a killed one left', async () => {
  const dir = await folder()
  const { pid } = spawnSync(process.execPath, ['-e', ''])
  const [dead, living] = [`a.json.${pid}-0123abcd.tmp`, `a.json.${process.ppid}-0123abcd.tmp`]
  for (const name of [dead, living, 'own.tmp']) await writeFile(join(dir, name), '')
  await writeStoreFile(join(dir, 'b.json'), '')
  expect((await readdir(dir)).sort()).toEqual([living, 'b.json', 'own.tmp'])
})

test('a damaged file is kept under a new name', async () => {
  const dir = await folder()
  const path = join(dir, 'a.json')
  await writeFile(path, '{ half')
  const aside = setAsideSync(path)
  expect(await readFile(aside!, 'utf8')).toBe('{ half')
  expect(await readdir(dir)).toHaveLength(1)
  expect(setAsideSync(path)).toBeNull()
})
