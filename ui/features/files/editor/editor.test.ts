import { history, undo } from '@codemirror/commands'
import { type ChangeSpec, EditorState, Transaction, type TransactionSpec } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { expect, test, vi } from 'vitest'
import { createDebouncedBuffer } from './debounced-buffer'
import { type GitGutterMarker, gitLineMarkers, setGitLineMarkers } from './git-gutter'
import { type GitLineMarker, parseGitLineMarkers } from './git-line-markers'
import { lineBreaksOf } from './line-breaks'
import './many-changes'
import { replaceText } from './replace-text'
import { textChanges } from './text-changes'

test('only the last text is committed, once nothing newer came', () => {
  vi.useFakeTimers()
  const commit = vi.fn()
  const buffer = createDebouncedBuffer(150, commit)
  buffer.push('a')
  vi.advanceTimersByTime(149)
  buffer.push('ab')
  vi.advanceTimersByTime(149)
  expect(commit).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect(commit.mock.calls).toEqual([['ab']])
  expect(buffer.flush()).toBeNull()

  buffer.push('abc')
  expect(buffer.flush()).toBe('abc')
  buffer.push('abcd')
  buffer.cancel()
  vi.runAllTimers()
  expect(commit.mock.calls).toEqual([['ab'], ['abc']])
  vi.useRealTimers()
})

test.each(['a\nb\n', 'a\r\nb\r\n', 'a\r\nb\nc\n', 'a\rb\r', 'a\rb\r\n', 'a', ''])(
  'an edit leaves the line breaks of %j alone',
  (text) => {
    const { extension, textOf } = lineBreaksOf(text)
    const state = EditorState.create({ doc: text, extensions: extension })
    expect(textOf(state)).toBe(text)
    const { state: edited } = state.update({ changes: { from: 0, insert: 'x' } })
    expect(textOf(edited)).toBe(`x${text}`)
  },
)

test('a byte order mark stays before whatever is put at the start', () => {
  const text = '\uFEFFa\r\n'
  const { docOf, textOf } = lineBreaksOf(text)
  const { state } = EditorState.create({ doc: docOf(text) }).update({
    changes: { from: 0, insert: 'x\n' },
  })
  expect(textOf(state)).toBe('\uFEFFx\r\na\r\n')
})

test('what is pasted takes the line breaks of the file', () => {
  const { extension, textOf } = lineBreaksOf('a\r\n')
  const state = EditorState.create({ doc: 'a\r\n', extensions: extension })
  const pasted = state.update({ changes: { from: 0, insert: state.toText('1\n2\r\n') } })
  expect(textOf(pasted.state)).toBe('1\r\n2\r\na\r\n')
})

const log = Array.from({ length: 100_000 }, (_, n) => `${n} was done`).join('\n')

// The caret is drawn as a bar.
test.each([
  ['a line before it', 'a\n|b', 'a\nnew\n|b'],
  ['a line after it', 'a|\nb', 'a|\nnew\nb'],
  ['lines around an empty one', 'f(1)\n}\n|\ng(1)\n}', 'f(2)\n}\n|\ng(2)\n}'],
  ['lines that changed places', 'z\na\nb\n|c', 'a\nb\n|c\nz'],
  ['words around it in the only line', 'let a=1,b|=2,c=3', 'let a=10,b|=2,c=30'],
  ['half of a character', 'a 😀|', 'a 😁|'],
  ['everything', '|a b', ''],
  [
    'both ends of a long text',
    log.replace('500 ', '500 |'),
    `new\n${log.replace('500 ', '500 |')}!`,
  ],
])('the caret stays in its place when another program changes %s', (_, before, after) => {
  const [old, text] = [before.replace('|', ''), after.replace('|', '')]
  const state = EditorState.create({ doc: old, selection: { anchor: before.indexOf('|') } })
  const next = state.update({ changes: textChanges(old, text) }).state
  expect(next.doc.toString()).toBe(text)
  expect(next.selection.main.head).toBe(Math.max(0, after.indexOf('|')))
})

test('a long line gets its breaks without a copy for each, and an older edit is undone in its place', () => {
  const items = Array.from({ length: 5000 }, (_, id) => ({ id, name: `name${id}` }))
  const [line, lines] = [JSON.stringify(items), JSON.stringify(items, null, 2)]
  const from = line.indexOf('me2500')
  const edited = EditorState.create({ doc: line, extensions: history() }).update({
    changes: { from, to: from + 2 },
  }).state
  const changes = textChanges(edited.doc.toString(), lines.replace('name2500', 'na2500'))
  const memory = process.memoryUsage().heapUsed
  let { state } = edited.update({ changes, annotations: Transaction.addToHistory.of(false) })
  expect(state.doc.lines).toBe(lines.split('\n').length)
  expect(process.memoryUsage().heapUsed - memory).toBeLessThan(100_000_000)
  undo({ state, dispatch: (transaction) => (state = transaction.state) })
  expect(state.doc.toString()).toBe(lines)
})

const places = (markers: GitLineMarker[]) => markers.map(({ line, kind }) => `${line} ${kind}`)

test.each([
  ['@@ -3,2 +2,0 @@\n-a\n-b\n', ['3 deleted']],
  ['@@ -0,0 +1,2 @@\n+a\n+b\n', ['1 added', '2 added']],
  ['@@ -9,2 +10,3 @@\n-a\n-b\n+a\n+b\n+c\n', ['10 modified', '11 modified', '12 added']],
  ['@@ -9,3 +10 @@\n-a\n-b\n-c\n+a\n', ['10 modified', '11 deleted']],
  ['@@ -1,3 +0,0 @@\n-a\n-b\n-c\n', ['1 deleted']],
  ['@@ -5 +5 @@\n-a\n+b\n\\ No newline at end of file\n', ['5 modified']],
  ['@@ -1,3 +1,4 @@\n a\n+b\n c\n d\n', ['2 added']],
  [
    '@@ -1 +1 @@\n-a\n+b\ndiff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -4,0 +5 @@\n+c',
    ['1 modified', '5 added'],
  ],
])('the changed lines of %j', (diff, expected) => {
  expect(places(parseGitLineMarkers(diff))).toEqual(expected)
})

test('marks move with their lines, and stand at the end for lines gone from there', () => {
  const shown = (state: EditorState) => {
    const marks: string[] = []
    state.field(gitLineMarkers).between(0, state.doc.length, (from, _to, marker) => {
      const { kind, atEnd } = marker as GitGutterMarker
      marks.push(`${state.doc.lineAt(from).number} ${kind}${atEnd ? ' at end' : ''}`)
    })
    return marks
  }
  const marked = EditorState.create({ doc: 'one\ntwo\nthree', extensions: gitLineMarkers }).update({
    effects: setGitLineMarkers.of([
      { line: 2, kind: 'modified' },
      { line: 4, kind: 'deleted' },
    ]),
  }).state
  expect(shown(marked)).toEqual(['2 modified', '3 deleted at end'])
  const change = (changes: ChangeSpec) => shown(marked.update({ changes }).state)
  expect(change({ from: 4, insert: '// ' })).toEqual(['2 modified', '3 deleted at end'])
  expect(change({ from: 4, insert: '\n' })).toEqual(['3 modified', '4 deleted at end'])
  expect(change({ from: 3, to: 4 })).toEqual(['1 modified', '2 deleted at end'])
  expect(change({ from: 4, to: 5 })).toEqual(['3 deleted at end'])

  const view = {
    state: marked,
    scrollSnapshot: () => EditorView.scrollIntoView(0),
    dispatch: (spec: TransactionSpec) => (view.state = view.state.update(spec).state),
  }
  replaceText(view as unknown as EditorView, marked.toText('one\n2\nthree'), true)
  expect(shown(view.state)).toEqual([])
})
