/*
 * Runs `writeStoreFile` and `setAsideSync` against real folders, links and pipes, then looks at
 * what lies on the disk afterwards. Each case works in a fresh temporary folder. That matters
 * beyond tidiness: the store sweeps a folder only at its first write in this process, so a reused
 * folder would not be swept again.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import {
  chmod,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { setAsideSync, writeStoreFile } from './store-file'

const folder = () => mkdtemp(join(tmpdir(), 'store-file-'))

test('writes to one file land in call order and leave nothing else behind', async () => {
  const dir = await folder()
  const path = join(dir, 'deep', 'a.json')
  // All thirty start at once, the longest first: 300,000 letters for number 0, only 10,000 for
  // number 29. Without the queue a short, late write could finish early and then be replaced by a
  // longer, older one.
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
  // The parent of this path is a regular file, so no folder can be made there and the write has to
  // fail.
  const blocked = join(path, 'below-a-file.json')
  await expect(writeStoreFile(blocked, 'new')).rejects.toThrow()
  await writeStoreFile(path, 'newer')
  expect(await readFile(path, 'utf8')).toBe('newer')
  expect(await readdir(dir)).toEqual(['a.json'])
})

test('the next process clears away what a killed one left', async () => {
  const dir = await folder()
  // `spawnSync` comes back after the child has ended, so its pid names a dead process, while the
  // parent of this one still runs.
  const { pid } = spawnSync(process.execPath, ['-e', ''])
  const [dead, living] = [`a.json.${pid}-0123abcd.tmp`, `a.json.${process.ppid}-0123abcd.tmp`]
  for (const name of [dead, living, 'own.tmp']) await writeFile(join(dir, name), '')
  // Writing `b.json` also clears what was left of `a.json`, since the sweep goes by folder.
  // `own.tmp` carries no pid and stays.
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

/** A file of the user's in one folder, and in another a chain of links to it. */
async function linked() {
  // The real path, because `setAsideSync` answers with one and the folder for temporary files may
  // itself be reached by a link.
  const root = await realpath(await folder())
  const [file, path] = [join(root, 'dotfiles/a.json'), join(root, 'config/data/a.json')]
  for (const name of ['dotfiles', 'disk/data', 'config']) {
    await mkdir(join(root, name), { recursive: true })
  }
  await symlink('../disk/data', join(root, 'config/data'))
  // From where the folder really lies.
  await symlink('../other.json', join(root, 'disk/data/a.json'))
  // The last link of the chain. Its target is not made here, so `path` leads nowhere until a test
  // writes the file.
  await symlink(file, join(root, 'disk/other.json'))
  return { file, path }
}

const isLink = async (path: string) => (await lstat(path)).isSymbolicLink()

test('what is written at a link reaches its file, also one that is still to be made', async () => {
  const { file, path } = await linked()
  await writeStoreFile(path, 'first')
  expect(await readFile(file, 'utf8')).toBe('first')
  // No mode is passed below, so the second write has to take 0o600 over from the file it replaces.
  await chmod(file, 0o600)
  await writeStoreFile(path, 'second')
  expect(await readFile(file, 'utf8')).toBe('second')
  expect((await stat(file)).mode & 0o777).toBe(0o600)
  expect(await readdir(dirname(file))).toEqual(['a.json'])
  expect(await isLink(path)).toBe(true)
})

test('a damaged file behind a link is kept beside it, and the link stays', async () => {
  const { file, path } = await linked()
  // Nothing lies at the end of the chain yet, so there is nothing to move and the links must stay.
  expect(setAsideSync(path)).toBeNull()
  await writeFile(file, '{ half')
  const aside = setAsideSync(path)!
  await writeStoreFile(path, '{}')
  expect(await readFile(aside, 'utf8')).toBe('{ half')
  expect(dirname(aside)).toBe(dirname(file))
  expect(await readFile(file, 'utf8')).toBe('{}')
  expect(await isLink(path)).toBe(true)
})

test.each([
  ['a folder that is gone', 'gone/a.json'],
  ['a place where nobody can write', '/sys/a.json'],
  ['itself', 'a.json'],
  ['a folder', '.'],
  ['a device', 'pipe'],
])('a link to %s gives way to the file', async (_, target) => {
  const dir = await folder()
  const path = join(dir, 'a.json')
  execFileSync('mkfifo', [join(dir, 'pipe')])
  await symlink(target, path)
  // A write that followed the link to the pipe would wait for a reader that never comes.
  await writeStoreFile(path, 'text')
  expect(await isLink(path)).toBe(false)
  expect(await readFile(path, 'utf8')).toBe('text')
  expect((await lstat(join(dir, 'pipe'))).isFIFO()).toBe(true)

  // The write left a regular file here, and a link can't be made over it.
  await rm(path)
  await symlink(target, path)
  setAsideSync(path)
  expect((await lstat(join(dir, 'pipe'))).isFIFO()).toBe(true)
})
