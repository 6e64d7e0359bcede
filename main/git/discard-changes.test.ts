/*
 * Checks that discarding working changes restores the committed state, and that a discard which
 * fails loses no file content. The git tests build a small repository, change its files on disk,
 * read the unstaged diff, split it into patches and hand these to discardPatches. Success mostly
 * shows as an empty porcelain status, failure as a rejection with the files still in place. The
 * last test calls withKeptFiles directly, with a folder for the kept copies.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
} from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { splitGitDiff } from '../../shared/git/diff'
import { gitSandbox } from '../../test/git'
import { appLog } from '../base/app-log'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { discardPatches } from './discard-changes'
import { withKeptFiles } from './kept-files'
import { readUnstagedDiff } from './working-changes'

const { git, path, repo, write } = gitSandbox()

test('a discard that git gives up half way leaves every file as it was', async () => {
  const dir = repo('half', {
    'a.txt': 'a\n',
    'b.txt': 'b\n',
    'c.txt': 'c\n',
    'd/e.txt': 'e\n',
    a: 'a',
  })
  write(dir, { 'a.txt': 'my a\n', 'b.txt': 'my b\n', 'd/e.txt': 'my e\n', 'd/new.txt': 'new\n' })
  rmSync(join(dir, 'c.txt'))
  rmSync(join(dir, 'a'))
  write(dir, { 'a/new': 'in a folder\n' })
  // By then git has removed all files, and written the first of them.
  write(dir, { '.git/info/attributes': 'b.txt filter=broken\n' })
  await workspaceTrustStore.trust(dir)
  // Without required, git would pass b.txt through unfiltered when the filter fails. The clean
  // side works, so the diff can still be read; only writing b.txt back runs smudge and fails.
  git(dir, 'config', 'filter.broken.required', 'true')
  git(dir, 'config', 'filter.broken.clean', 'cat')
  git(dir, 'config', 'filter.broken.smudge', 'false')

  const patches = splitGitDiff(await readUnstagedDiff(dir))
  // Three edits, two deletions (c.txt and a) and two new files (d/new.txt and a/new) make seven.
  expect(patches).toHaveLength(7)
  await expect(discardPatches(dir, patches)).rejects.toThrow('Git could not discard')
  const read = (name: string) => readFileSync(path('half', name), 'utf8')
  expect(['a.txt', 'b.txt', 'd/e.txt', 'd/new.txt', 'a/new'].map(read)).toEqual([
    ...['my a\n', 'my b\n', 'my e\n', 'new\n', 'in a folder\n'],
  ])
  expect(existsSync(join(dir, 'c.txt'))).toBe(false)

  // With a working smudge the same patches apply, which also shows that the failed attempt left
  // the files matching them.
  git(dir, 'config', 'filter.broken.smudge', 'cat')
  await discardPatches(dir, patches)
  expect(git(dir, 'status', '--porcelain')).toBe('')
  expect(readdirSync(join(dir, '.git')).filter((name) => name.startsWith('vell'))).toEqual([])
})

test('what an agent writes while a discard begins is not lost', async () => {
  const dir = repo('meanwhile', { 'a.txt': 'a\n', 'gone.txt': 'g\n' })
  write(dir, { 'a.txt': 'b\n' })
  rmSync(join(dir, 'gone.txt'))
  // Looked up before PATH changes, so the wrapper runs the real git by its full path instead of
  // calling itself.
  const real = execFileSync('which', ['git'], { encoding: 'utf8' }).trim()
  const late = 'echo late > new; mv new a.txt; echo late > gone.txt'
  // A dry run with --check passes through untouched; only the real apply first writes the late
  // content. By then a.txt no longer holds the b that its patch expects, and gone.txt exists again
  // although its patch has to create it.
  write(path('slow'), {
    git: `#!/bin/sh\ncase "$*" in *--check*) ;; *apply*) ${late} ;; esac\nexec ${real} "$@"\n`,
  })
  chmodSync(path('slow/git'), 0o755)
  const patches = splitGitDiff(await readUnstagedDiff(dir))
  vi.stubEnv('PATH', [path('slow'), process.env.PATH].join(delimiter))
  await expect(discardPatches(dir, patches)).rejects.toThrow('Git could not discard')
  vi.unstubAllEnvs()
  for (const name of ['a.txt', 'gone.txt']) {
    expect(readFileSync(join(dir, name), 'utf8')).toBe('late\n')
  }
})

test('a file that took the place of a folder can be discarded', async () => {
  const dir = repo('flat', { 'd/a.txt': 'a\n', 'd/b.txt': 'b\n' })
  rmSync(join(dir, 'd'), { recursive: true })
  // The file d has to go before d/a.txt and d/b.txt can be written again.
  write(dir, { d: 'flat\n' })
  await discardPatches(dir, splitGitDiff(await readUnstagedDiff(dir)))
  expect(git(dir, 'status', '--porcelain')).toBe('')
})

test('new files that git was only told of leave nothing behind', async () => {
  const dir = repo('announced', { 'a.txt': 'a\nb\nc\n' })
  rmSync(join(dir, 'a.txt'))
  write(dir, { 'moved.txt': 'a\nb\nc\n', empty: '', 'new.txt': 'n\n', 'unknown.txt': 'u\n' })
  // The index now has entries for these three, while unknown.txt stays untracked. Removing just
  // the files would not do: an entry left behind would show up as a deletion in the status. As
  // moved.txt has the content of the deleted a.txt, git can also pair them as a rename.
  git(dir, 'add', '--intent-to-add', 'moved.txt', 'empty', 'new.txt')
  await discardPatches(dir, splitGitDiff(await readUnstagedDiff(dir)))
  expect(git(dir, 'status', '--porcelain')).toBe('')
})

test('the folder of the workspace stays the same one when its last file goes', async () => {
  const dir = repo('emptied', { a: 'a' })
  const folder = join(dir, 'packages/new')
  write(folder, { 'src/only.txt': 'new\n' })
  // Agents and terminals run in it: one made anew would be of no use to them.
  const identity = () => statSync(folder, { bigint: true }).birthtimeNs
  const before = identity()
  await discardPatches(folder, splitGitDiff(await readUnstagedDiff(folder)))
  expect(readdirSync(folder)).toEqual([])
  expect(identity()).toBe(before)
})

/**
 * Gives one byte per character, so é becomes the lone byte e9, which is not valid UTF-8 and would
 * not survive decoding to a string and back.
 */
const latin1 = (text: string) => Buffer.from(text, 'latin1')

test.each([
  ['a text in an old encoding', latin1('caf\xe9\n'), latin1('cafe\n')],
  ['one with such text around the change', latin1('caf\xe9\na\n'), latin1('caf\xe9\nb\n')],
  ['changes shown without the lines around them', latin1('a\nb\nc\n'), latin1('a\nx\nc\n'), '0'],
])('a discard gives every byte back: %s', async (name, before, after, context = '3') => {
  const dir = repo(name, { 'a.txt': before })
  git(dir, 'config', 'diff.context', context)
  write(dir, { 'a.txt': after, 'new.txt': 'über\n' })
  await discardPatches(dir, splitGitDiff(await readUnstagedDiff(dir)))
  // Compares buffers, since reading as text could hide a changed byte.
  expect(readFileSync(join(dir, 'a.txt'))).toEqual(before)
  expect(git(dir, 'status', '--porcelain')).toBe('')
})

test('where files lie that could not be put back stands in the log', async () => {
  const error = vi.spyOn(appLog, 'error').mockReturnValue()
  mkdirSync(path('safe'))
  write(path('blocked'), { 'd/mine': 'precious' })
  const work = withKeptFiles(path('safe'), [path('blocked/d/mine')], async () => {
    // A file now stands where the folder d was, so d/mine cannot be written back to its path.
    rmSync(path('blocked/d'), { recursive: true })
    write(path('blocked'), { d: 'in the way' })
    throw new Error('half way')
  })
  await expect(work).rejects.toThrow()
  const [, text = ''] = error.mock.calls[0] ?? []
  // The logged text has to end with the folder's path, as the rest of it from there on is used.
  // The kept copy is named by its position in the list, here 0.
  const folder = text.slice(text.indexOf(path('safe')))
  expect(readFileSync(join(folder, '0'), 'utf8')).toBe('precious')
})
