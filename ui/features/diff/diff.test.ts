import { expect, onTestFinished, test, vi } from 'vitest'
import type { ChatMessage } from '../../model/messages/types'
import { diffCommitSelection, parseDiff } from './diff-files'
import { readDiffLines } from './diff-lines'
import {
  fileKey,
  joinWorkspacePath,
  openableDiffPath,
  workspaceRelativeDiffPath,
} from './diff-paths'
import { filterSessionDiffFiles } from './session-filter'

const header = (path: string) => `diff --git a/${path} b/${path}\n`
const DIFF = [
  `${header('notes.md')}index 1..2 100644\n--- a/notes.md\n+++ b/notes.md\n`,
  '@@ -9,4 +9,3 @@ Title\n keep\n----\n--- note\n+++count;\n keep\n\\ No newline at end of file\n',
  `@@ -40 +39,2 @@\n keep\n+@@ -1 +1 @@\n`,
  `${header('new.txt')}new file mode 100644\nindex 0..0\n--- /dev/null\n+++ b/new.txt\n@@ -0,0 +1,2 @@\n+a\n+b\n`,
  `${header('logo.png')}index 1..2 100644\nBinary files a/logo.png and b/logo.png differ\n`,
  'diff --git a/old.c "b/caf\\303\\251.c"\nsimilarity index 100%\nrename from old.c\nrename to "caf\\303\\251.c"\n',
  'diff --cc both.c\nindex 1,2..3\n@@@ -1 -1 +1 @@@\n',
].join('')

test('a diff becomes files with their lines, read as they stand in the hunks', () => {
  const files = parseDiff(DIFF)
  expect(files.map(({ label, added, removed, isNew }) => [label, added, removed, isNew])).toEqual([
    ['notes.md', 2, 2, false],
    ['new.txt', 2, 0, true],
    ['logo.png', 0, 0, false],
    ['café.c', 0, 0, false],
  ])
  expect(files.map(({ canDiscard }) => canDiscard)).toEqual([true, true, false, true])
  const notes = files[0]!
  const brief = readDiffLines(notes.patch, notes, 0, notes.lines).map(
    ({ type, content, oldLine, newLine }) => [type, oldLine, newLine, content],
  )
  expect(brief).toEqual([
    ['hunk', undefined, undefined, '@@ -9,4 +9,3 @@ Title'],
    ['context', 9, 9, 'keep'],
    ['remove', 10, undefined, '---'],
    ['remove', 11, undefined, '-- note'],
    ['add', undefined, 10, '++count;'],
    ['context', 12, 11, 'keep'],
    ['hunk', undefined, undefined, '@@ -40 +39,2 @@'],
    ['context', 40, 39, 'keep'],
    ['add', undefined, 40, '@@ -1 +1 @@'],
  ])
  expect(diffCommitSelection(files)).toEqual({
    files: 4,
    paths: ['notes.md', 'new.txt', 'logo.png', 'old.c', 'café.c'],
  })
  expect(parseDiff(' \n')).toEqual([])
})

test('a link that became a file is not taken back by half', () => {
  const files = parseDiff(
    [
      `${header('a')}deleted file mode 120000\n--- a/a\n+++ /dev/null\n@@ -1 +0,0 @@\n-b\n`,
      `${header('a')}new file mode 100644\n--- /dev/null\n+++ b/a\n@@ -0,0 +1 @@\n+b\n`,
    ].join(''),
  )
  expect(files.map(({ canDiscard }) => canDiscard)).toEqual([false, false])
})

test('any part of a long file is found', () => {
  const body = Array.from({ length: 1000 }, (_, line) => `-${line}\n+${line}!\n`).join('')
  const [file] = parseDiff(`${header('long')}@@ -5,1000 +7,1000 @@\n${body}`)
  expect(readDiffLines(file!.patch, file!, 1501, 1503)).toEqual([
    { type: 'remove', content: '750', oldLine: 755 },
    { type: 'add', content: '750!', newLine: 757 },
  ])
  expect(readDiffLines(file!.patch, file!, 1999, 2500)).toHaveLength(2)
  expect(readDiffLines(file!.patch, file!, 2001, 2001)).toEqual([])
})

test('paths between the repository, the folder and the disk', () => {
  expect(workspaceRelativeDiffPath('services/api/a.c', 'services/api/')).toBe('a.c')
  expect(workspaceRelativeDiffPath('services/apis/a.c', 'services/api/')).toBeNull()
  const paths = { oldPath: 'a', newPath: 'b' }
  expect(openableDiffPath({ paths, isDeleted: false }, '')).toBe('b')
  expect(openableDiffPath({ paths, isDeleted: true }, '')).toBeNull()
  expect(joinWorkspacePath('C:\\work\\', 'src/a.c')).toBe('C:\\work\\src\\a.c')
  expect(fileKey('./src/../a.c', '/work')).toBe(fileKey('/work/a.c', '/elsewhere'))
})

test('of a session the files count that its calls have changed', () => {
  const call = (id: string, name: string, path: string, more = {}): ChatMessage => ({
    id,
    role: 'assistant',
    content: '',
    timestamp: 1,
    toolCalls: [{ id, name, arguments: JSON.stringify({ path }), ...more }],
  })
  const failure: ChatMessage = {
    id: 'r',
    role: 'toolResult',
    content: '',
    timestamp: 1,
    toolCallId: 'failed',
    isError: true,
  }
  const messages = [
    call('1', 'edit', './src/a.c'),
    call('2', 'write', '/repo/lib/b.c'),
    call('3', 'read', 'src/read.c'),
    call('failed', 'edit', 'src/failed.c'),
    call('5', 'edit', 'src/running.c', { isExecuting: true }),
    failure,
  ]
  const names = [
    'api/src/a.c',
    'lib/b.c',
    'api/src/read.c',
    'api/src/failed.c',
    'api/src/running.c',
  ]
  const files = parseDiff(names.map(header).join(''))
  const scope = { workspacePath: '/repo/api', folder: '/repo/api', gitPrefix: 'api/' }
  const shown = () => filterSessionDiffFiles(files, messages, scope).map(({ label }) => label)
  expect(shown()).toEqual(['api/src/a.c', 'lib/b.c'])

  vi.stubGlobal('vellDesktop', { system: { platform: 'win32' } })
  onTestFinished(() => void vi.unstubAllGlobals())
  messages.push(call('6', 'edit', 'SRC\\READ.C'))
  expect(shown()).toContain('api/src/read.c')
})
