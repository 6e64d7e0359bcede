import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, type TestContext, test } from 'vitest'
import { gitSandbox } from '../../test/git'
import { getGitConveyorStatus } from './conveyor-status'
import { readShownChanges } from './working-changes'

const { git, path, repo, write, commit } = gitSandbox()
const { stdout } = spawnSync('git-lfs', ['version'], { encoding: 'utf8' })
const [, version] = /^git-lfs\/([\d.]+)/.exec(stdout ?? '') ?? []
const hasLfs = version !== undefined
/** Later releases read the settings as git does. */
const isMisled = hasLfs && version.localeCompare('3.8.1', 'en', { numeric: true }) < 0
const needsLfs = ({ skip }: TestContext) => skip(!hasLfs, 'git-lfs is not installed')

beforeAll(() => {
  if (hasLfs) git(path(), 'lfs', 'install', '--skip-repo')
})

/** A repository with a changed file, for which git must start LFS to tell. */
function withLfsFile(name: string, files: Record<string, string> = {}) {
  const dir = repo(name, { '.gitattributes': '*.bin filter=lfs\n', 'a.bin': 'a\n', ...files })
  write(dir, { 'a.bin': 'b\n' })
  utimesSync(join(dir, 'a.bin'), 1_000_000, 1_000_000)
  return dir
}

test.for([
  ['a line within a value', 'user.note', 'x\nlfs.extension.a.clean=touch sprung'],
  ['the first part of a key', 'lfs.extension.a.clean=touch sprung x.y', 'z'],
])('a command that only LFS sees waits for trust: %s', async ([name, key, value], context) => {
  needsLfs(context)
  const dir = withLfsFile(name!)
  git(dir, 'config', key!, value!)
  await expect(getGitConveyorStatus(dir)).rejects.toThrow('touch sprung')
  expect(existsSync(join(dir, 'sprung'))).toBe(false)
  git(dir, 'status')
  expect(existsSync(join(dir, 'sprung'))).toBe(isMisled)
})

test('so does a program that LFS would start for a download', async (context) => {
  needsLfs(context)
  const configured = withLfsFile('configured')
  git(configured, 'config', 'x.lfs→customtransfer/evil/path.y', 'evil-program')
  const own = '[remote "lfs.customtransfer.evil"]\n\tpath = evil-program\n'
  const committed = withLfsFile('committed', { '.lfsconfig': own })
  const staged = withLfsFile('staged')
  write(staged, { '.lfsconfig': own })
  git(staged, 'add', '.lfsconfig')
  const unknown = withLfsFile('unknown')
  write(unknown, { more: own, '.lfsconfig': '[include]\n\tpath = more\n' })
  const removed = withLfsFile('removed', { '.lfsconfig': own })
  git(removed, 'rm', '--quiet', '--cached', '.lfsconfig')
  for (const dir of [staged, removed]) rmSync(join(dir, '.lfsconfig'))
  for (const dir of [configured, committed, staged, unknown, removed]) {
    expect(/DownloadTransfers=.*evil/.test(git(dir, 'lfs', 'env'))).toBe(isMisled)
    await expect(getGitConveyorStatus(dir)).rejects.toThrow('evil-program')
  }
})

test('an ordinary repository with LFS needs no trust, and a look writes nothing into it', async (context) => {
  needsLfs(context)
  const dir = withLfsFile('ordinary', { '.lfsconfig': '[lfs]\n\turl = https://host.example/lfs\n' })
  git(dir, 'lfs', 'install', '--local')
  git(dir, 'config', 'lfs.https://host.example/lfs.access', 'basic')
  write(dir, { 'b.bin': 'b\n' })
  commit(dir, 'More')
  write(dir, { 'b.bin': 'c\n' })
  rmSync(join(dir, '.git/hooks'), { recursive: true })
  const list = () => readdirSync(dir, { recursive: true, encoding: 'utf8' })
  const before = list()
  expect(await getGitConveyorStatus(dir)).toMatchObject({ dirtyFiles: 1 })
  expect((await readShownChanges(dir, false)).value?.diff).toContain('b.bin')
  const added = list().filter((name) => !before.includes(name))
  expect(added.filter((name) => !name.startsWith('.git/lfs/'))).toEqual([])

  write(dir, { '.lfsconfig': '[no settings' })
  expect(await getGitConveyorStatus(dir)).toMatchObject({ dirtyFiles: 2 })
})
