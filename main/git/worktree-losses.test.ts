import { chmodSync, existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { gitSandbox } from '../../test/git'
import { findWorktreeLosses } from './worktree-losses'
import { createGitWorktree, removeGitWorktree } from './worktrees'

const { git, path, repo, write, commit } = gitSandbox()
let count = 0

async function worktree() {
  count++
  const source = repo(`source-${count}`, {
    'a.txt': 'a',
    '.gitignore': '.env\nown/\nnode_modules/\ndist\n',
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
  write(target, { 'a.txt': 'b', 'b/c.txt': 'c' })
  const head = commit(target, 'Two')
  git(target, 'update-index', '--assume-unchanged', 'a.txt')
  write(target, { 'node_modules/x/i.js': '', 'b/node_modules/y/i.js': '', 'dist/i.js': '' })
  await removeGitWorktree(source, target)
  expect(existsSync(target)).toBe(false)
  expect(git(source, 'rev-parse', 'task')).toBe(head)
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
