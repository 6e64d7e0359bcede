import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, symlinkSync, unlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { gitSandbox } from '../../test/git'
import { imitateWindows } from '../../test/windows'
import { findWorktreeLosses } from './worktree-losses'
import { createGitWorktree, discardNewWorktree, removeGitWorktree } from './worktrees'

const { git, path, repo, write, commit } = gitSandbox()
let count = 0

async function worktree() {
  count++
  const source = repo(`source-${count}`, {
    'a.txt': 'a',
    '.gitignore':
      '.env\nown/\nnode_modules/\ndist\nvendor/\nbuild/bin\nbuild/certs\nnext-env.d.ts\n.coverage.*\n',
  })
  const target = path(`tree-${count}`)
  await createGitWorktree({ sourceCwd: source, targetPath: target, branch: 'task' })
  return { source, target }
}

test.each<[string, (target: string, source: string) => void, string]>([
  [
    'a commit on a detached head',
    (target) => {
      git(target, 'switch', '--quiet', '--detach')
      write(target, { 'a.txt': 'b' })
      commit(target, 'Precious')
    },
    'Precious',
  ],
  [
    'a rebase that waits',
    (target) => {
      write(target, { 'a.txt': 'b' })
      commit(target, 'Two')
      git(target, '-c', 'sequence.editor=echo break >>', 'rebase', '--quiet', '-i', 'HEAD~')
    },
    'rebase-merge',
  ],
  [
    'a new file that the settings hide',
    (target, source) => {
      git(source, 'config', 'status.showUntrackedFiles', 'no')
      write(target, { 'new.txt': '' })
    },
    'new.txt',
  ],
  ['an ignored file', (target) => write(target, { '.env': 'KEY=1' }), '.env'],
  ['what people fill too', (target) => write(target, { 'vendor/bought/sdk.h': '' }), 'vendor/'],
  [
    'an ignored file beside others of the project, where a build goes',
    (target) => {
      write(target, { 'dist/tool.js': '' })
      git(target, 'add', '--force', 'dist')
      commit(target, 'Tool')
      write(target, { 'dist/.env': 'KEY=1' })
    },
    'dist/.env',
  ],
  [
    'an ignored folder there',
    (target) => {
      write(target, { 'build/tool.js': '' })
      commit(target, 'Tool')
      write(target, { 'build/certs/own.key': '' })
    },
    'build/certs/',
  ],
  [
    'a repository in an ignored folder',
    (target) => {
      mkdirSync(join(target, 'own'))
      git(join(target, 'own'), 'init', '--quiet')
    },
    'own/',
  ],
  [
    'another checkout where a build goes',
    (target, source) => git(source, 'worktree', 'add', '--quiet', join(target, 'dist')),
    'dist/',
  ],
  [
    'one that stands deeper there',
    (target, source) => git(source, 'worktree', 'add', '--quiet', join(target, 'build/dist')),
    'build/dist/',
  ],
  [
    'an edit that git was told not to see',
    (target) => {
      git(target, 'update-index', '--assume-unchanged', 'a.txt')
      write(target, { 'a.txt': 'b' })
    },
    'a.txt',
  ],
])('a worktree is kept for %s', async (_, work, loss) => {
  const { source, target } = await worktree()
  work(target, source)
  expect((await findWorktreeLosses(target)).join()).toContain(loss)
  await expect(removeGitWorktree(source, target)).rejects.toThrow(loss)
  expect(existsSync(target)).toBe(true)
})

test('a worktree goes with its packages and builds, its commits stay on their branch', async () => {
  const { source, target } = await worktree()
  write(target, { 'a.txt': 'b', 'b/c.txt': 'c', 'build/tool.js': '', 'dist/.gitkeep': '' })
  git(target, 'add', '--force', 'dist')
  const head = commit(target, 'Two')
  git(target, 'update-index', '--assume-unchanged', 'a.txt')
  write(target, { 'node_modules/x/i.js': '', 'b/node_modules/y/i.js': '', 'dist/i.js': '' })
  write(target, { 'build/node_modules/z/i.js': '', 'build/bin/app': '', 'next-env.d.ts': '' })
  write(target, { '.husky/_/.gitignore': '*', '.husky/_/h': '', '.coverage.host.42': '' })
  await removeGitWorktree(source, target)
  expect(existsSync(target)).toBe(false)
  expect(git(source, 'rev-parse', 'task')).toBe(head)
})

test('very many files, very deep, are no hindrance', async () => {
  const dir = repo('deep')
  const names = Array.from({ length: 1000 }, (_, index) => 'out/'.repeat(800) + index)
  write(dir, { '.gitignore': '*.log\n', ...Object.fromEntries(names.map((name) => [name, ''])) })
  commit(dir, 'Files')
  write(dir, { 'out/a.log': '' })
  expect(await findWorktreeLosses(dir)).toEqual(['out/a.log'])
}, 10_000)

/** Older releases for Windows take a junction for a folder, and first empty what it leads to. */
function useGitThatFollowsLinks(): void {
  const real = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  const empty = `find "$last" -type l -exec sh -c 'rm -rf "$1"/*' - {} ';'`
  const script = `for last; do :; done\ncase "$*" in *"worktree remove"*) ${empty};; esac`
  write(path('old'), { git: `#!/bin/sh\n${script}\nexec ${real} "$@"\n` })
  chmodSync(path('old/git'), 0o755)
  vi.stubEnv('PATH', `${path('old')}:${process.env.PATH}`)
  onTestFinished(() => void vi.unstubAllEnvs())
}

test('on Windows, what a worktree is linked with outlives it', async () => {
  imitateWindows()
  useGitThatFollowsLinks()
  const { source, target } = await worktree()
  const library = path('library')
  write(library, { 'precious.txt': '' })
  symlinkSync('a.txt', join(target, 'known'))
  write(target, { 'node_modules/x/i.js': '', 'b/node_modules/@y/i.js': '', 'b/c.txt': '' })
  commit(target, 'Two')
  symlinkSync(library, join(target, 'node_modules/library'))
  symlinkSync(library, join(target, 'b/node_modules/@y/library'))
  await removeGitWorktree(source, target)
  expect(existsSync(target)).toBe(false)
  expect(existsSync(join(library, 'precious.txt'))).toBe(true)

  // A hook may also link whole folders, be it where nothing is made again.
  const fresh = { sourceCwd: source, targetPath: path('fresh'), branch: 'fresh' }
  await createGitWorktree(fresh)
  symlinkSync(library, path('fresh/dist'))
  symlinkSync(library, path('fresh/own'))
  await expect(discardNewWorktree(fresh)).rejects.toThrow('own is a link')
  expect(existsSync(path('fresh/dist'))).toBe(true)
  unlinkSync(path('fresh/own'))
  await discardNewWorktree(fresh)
  expect(existsSync(path('fresh'))).toBe(false)
  expect(existsSync(join(library, 'precious.txt'))).toBe(true)
})

test('a hook that fails leaves neither a worktree nor a branch', async () => {
  const source = repo('hooked', { 'a.txt': 'a' })
  const hook = join(source, '.git/hooks/post-checkout')
  write(source, { '.git/hooks/post-checkout': '#!/bin/sh\ntouch made\necho no >&2\nexit 1\n' })
  chmodSync(hook, 0o755)
  const target = path('hooked-tree')
  const made = createGitWorktree({ sourceCwd: source, targetPath: target, branch: 'task' })
  await expect(made).rejects.toThrow('no')
  expect(existsSync(target)).toBe(false)
  expect(git(source, 'worktree', 'list').split('\n')).toHaveLength(1)
  expect(git(source, 'branch', '--list', 'task')).toBe('')
})
