/*
 * Checks the diff, path and status parsers in two ways. The first tests build repositories, change
 * them and feed what git prints to the parsers, so quoting and headers are held against git's own
 * output. The later ones use handwritten text for malformed or rare input and need no repository.
 */
import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { gitSandbox } from '../../test/git'
import { canDiscardGitPatch, gitDiffArgs, gitDiffPaths, splitGitDiff } from './diff'
import {
  decodeGitPathField,
  quoteGitPath,
  readQuotedGitPath,
  workspaceRelativeGitPath,
} from './paths'
import {
  countPorcelainFiles,
  countTrackedPorcelainFiles,
  parsePorcelainZ,
  parsePorcelainZEntries,
} from './status'

const { git, repo, write, commit } = gitSandbox()

/**
 * Blanks alone need no quotes; the other odd names cover letter escapes such as \t and octal ones,
 * where é becomes \303\251 and byte 127 becomes \177.
 */
const NAMES = [
  'plain.c',
  'my file',
  'tab\there',
  'quote"back\\slash',
  'é 😀',
  'line\nfeed',
  'bell\x07\x7f',
]

test('names survive their way through git, quoted as git does it', () => {
  const dir = repo('names', Object.fromEntries(NAMES.map((name) => [name, 'old\n'])))
  write(dir, Object.fromEntries(NAMES.map((name) => [name, 'new\n'])))
  const patches = splitGitDiff(git(dir, ...gitDiffArgs()))
  expect(patches.map((patch) => gitDiffPaths(patch)?.newPath).sort()).toEqual([...NAMES].sort())
  expect(patches.every(canDiscardGitPatch)).toBe(true)
  // Splitting at line feeds is sound even for the name that holds one, since git prints it
  // escaped.
  const listed = git(dir, 'ls-files').split('\n')
  expect(NAMES.map(quoteGitPath).sort()).toEqual(listed.sort())
  for (const name of NAMES) expect(decodeGitPathField(quoteGitPath(name))).toBe(name)
})

test('a file that moved has two paths', () => {
  const dir = repo('moved', { 'from here': 'a\nb\nc\nd\n' })
  git(dir, 'mv', 'from here', 'to\tthere')
  const [patch = ''] = splitGitDiff(git(dir, ...gitDiffArgs('--cached', '-M')))
  expect(gitDiffPaths(patch)).toEqual({ oldPath: 'from here', newPath: 'to\tthere' })
  // With only "rename from" left, the missing side decodes to null, and there is no fallback to
  // the first line.
  expect(gitDiffPaths(patch.replace(/rename to .*\n/, ''))).toBeNull()
  const status = git(dir, 'status', '--porcelain=v1', '-z')
  // With -z a rename puts the new path before the old one, and both count as tracked.
  expect(parsePorcelainZ(status).tracked).toEqual(['to\tthere', 'from here'])
})

test('what a reverse patch could not restore is not discarded', () => {
  const dir = repo('special', { 'image.bin': Buffer.from([0, 1, 2]), text: 'a\n' })
  symlinkSync('text', join(dir, 'link'))
  const inner = repo('special/inner', { a: 'a' })
  git(dir, 'add', 'inner')
  commit(dir, 'Link')
  // The edit stays uncommitted inside the inner repository, so its patch has "---" right after the
  // first line, with no index line or mode between.
  writeFileSync(join(inner, 'a'), 'b')
  writeFileSync(join(dir, 'image.bin'), Buffer.from([0, 2]))
  git(dir, 'rm', '--quiet', '--cached', 'link')
  const diff = `${git(dir, ...gitDiffArgs('HEAD'))}\n`
  const answers = splitGitDiff(diff).map((patch) => [
    gitDiffPaths(patch)?.newPath,
    canDiscardGitPatch(patch),
  ])
  expect(answers).toEqual([
    ['image.bin', false],
    ['inner', false],
    ['link', false],
  ])
})

test('a diff is cut at its headers, never inside a line', () => {
  // The CR does not start a new line, so the header text after it stays in the patch. Of the three
  // closing line feeds one survives, and the last patch, which has none, gains one.
  const text = 'diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1 +1 @@\n+a\rdiff --git a/q b/q\n\n\n'
  const diff = `preamble\n${text}diff --cc y\n@@@ 1\ndiff --git a/z b/z\nold mode 100644`
  expect(splitGitDiff(diff)).toEqual([text.slice(0, -2), 'diff --git a/z b/z\nold mode 100644\n'])
})

// In order: paths that differ, sides of unequal length, only one side quoted, rename lines that
// come after the body has begun, and no diff header.
test.each([
  'diff --git a/x b/y\n',
  'diff --git a/x b/x y\n',
  'diff --git "a/x" b/x\n',
  'diff --git a/x b/y\n--- a/x\n+++ b/y\n@@\nrename from x\nrename to y\n',
  'index 12..34\n',
])('an unreadable header %#', (patch) => expect(gitDiffPaths(patch)).toBeNull())

// The octal cases fail for different reasons: \400 exceeds a byte, \30 is a digit short, and \303
// is a valid byte but incomplete UTF-8.
test.each(['"open', '"\\x"', '"\\400"', '"\\30"', '"\\303"', 'bare'])(
  '%s is no quoted path',
  (text) => expect(readQuotedGitPath(text, 0)).toBeNull(),
)

test('status rows', () => {
  expect(parsePorcelainZEntries('R  new\0old\0?? u\0')).toEqual([
    { index: 'R', worktree: ' ', path: 'new', originalPath: 'old' },
    { index: '?', worktree: '?', path: 'u', originalPath: null },
  ])
  expect(parsePorcelainZ('!! ignored\0?? u\0 M a\0')).toEqual({ tracked: ['a'], untracked: ['u'] })
  expect(countPorcelainFiles(' M a\r\n?? b\nR  c -> d\n')).toBe(3)
  expect(countTrackedPorcelainFiles(' M a\n?? b\nR  c -> d')).toBe(2)
})

test('paths as seen from a folder of the repository', () => {
  expect(workspaceRelativeGitPath('pkg/app/src/a', 'pkg/app/')).toBe('src/a')
  expect(workspaceRelativeGitPath('lib/x', 'pkg/app/')).toBe('../../lib/x')
  expect(workspaceRelativeGitPath('lib/x', '')).toBe('lib/x')
})
