/*
 * Checks the state of a transcript panel: how fetched results are folded into its view, how long
 * it waits before the next fetch and which status it takes from an answer. Most cases start from
 * the loading state of a running subagent and feed it results in order. Unchanged states are
 * compared by identity, as the reducer promises.
 */
import { expect, test } from 'vitest'
import type {
  TranscriptErrorCode,
  TranscriptFetchResult,
  TranscriptRef,
} from '../../../shared/types/workflows'
import {
  initialTranscriptState,
  reduceTranscript,
  transcriptPollMs,
  transcriptStatusUpdate,
} from './transcript'

const QOR: TranscriptRef = { kind: 'qor', subagentId: 's' }
const RUN: TranscriptRef = { kind: 'vell-async', asyncId: 'r' }

const page = (texts: string[], nextCursor: number, reset = false): TranscriptFetchResult => ({
  kind: 'messages',
  messages: texts.map((content) => ({ role: 'user', content })),
  nextCursor,
  reset,
})
const lines = (more = {}): TranscriptFetchResult => ({
  kind: 'lines',
  lines: [{ role: 'assistant', kind: 'text', text: 'Hm.' }],
  ...more,
})
const error = (code: TranscriptErrorCode): TranscriptFetchResult => ({ kind: 'error', code })
/**
 * Without results this is the initial state, whose view is "loading".
 */
const after = (...results: TranscriptFetchResult[]) =>
  results.reduce(
    (state, result) => reduceTranscript(state, result, true),
    initialTranscriptState(QOR, true),
  )
const textsAfter = (...results: TranscriptFetchResult[]) => {
  const { view } = after(...results)
  return view.kind === 'messages' ? view.messages.map(({ content }) => content) : []
}

test('pages are appended up to the newest 500, unless one replaces all', () => {
  const many = Array.from({ length: 600 }, (_, index) => String(index))
  // Two pages of 300 make 600 messages, so the oldest 100 are dropped.
  expect(textsAfter(page(many.slice(0, 300), 1), page(many.slice(300), 2))).toEqual(many.slice(100))
  // The failure in between only marks the view, so the next page is still appended to "a".
  expect(textsAfter(page(['a'], 1), error('failed'), page(['b'], 2))).toEqual(['a', 'b'])
  expect(textsAfter(page(['a'], 1), page(['b'], 2, true))).toEqual(['b'])
})

// The empty page repeats cursor 5, the lines are equal in content, and the second failure finds
// the view already marked as failed.
test.each([
  ['no more messages', [page(['a'], 5)], page([], 5)],
  ['the same lines', [lines()], lines()],
  ['another failure', [lines(), error('timeout')], error('failed')],
])('%s leave the very same state', (_, before, result) => {
  const state = after(...before)
  expect(reduceTranscript(state, result, true)).toBe(state)
})

// A plain failure keeps "loading" while the subagent runs. "not-found" shows as unavailable but is
// asked again, since the file may still come; "unavailable" settles the state, which ends the
// polling even during a run.
test.each([
  ['failed', true, 'loading', 1000],
  ['failed', false, 'unavailable', null],
  ['not-found', true, 'unavailable', 1000],
  ['unavailable', true, 'unavailable', null],
] as const)('"%s" at first, while running is %s: %s', (code, running, kind, delay) => {
  const state = reduceTranscript(after(), error(code), running)
  expect([state.view.kind, transcriptPollMs(QOR, running, state, 1)]).toEqual([kind, delay])
})

test('a failed refresh keeps what is shown, and is forgotten with the next good one', () => {
  expect(after(lines(), error('not-found')).view).toMatchObject({
    kind: 'lines',
    refreshFailed: true,
  })
  expect(after(lines(), error('timeout'), lines()).view).toMatchObject({ refreshFailed: false })
})

test('a background run that has ended is asked three times for its final output', () => {
  // The first and second fetch after the end are below the limit of 3, so another follows after
  // 2000 ms; the third is the last.
  const delays = [1, 2, 3].map((fetches) => transcriptPollMs(RUN, false, after(lines()), fetches))
  expect(delays).toEqual([2000, 2000, null])
  // With the final output there, nothing is left to wait for, even after one fetch.
  expect(transcriptPollMs(RUN, false, after(lines({ finalOutput: 'Done.' })), 1)).toBeNull()
})

test('the status of a run is not taken for that of its step', () => {
  const done = lines({ status: 'done' })
  expect(transcriptStatusUpdate(RUN, done)).toBe('done')
  expect(transcriptStatusUpdate({ ...RUN, childId: 'c' }, done)).toBeNull()
})
