import { expect, test } from 'vitest'
import { parseAgentMessage } from '../../../model/messages/agent-message'
import { parseStoredMessage } from '../../../model/messages/failed-answers'
import type { ChatMessage } from '../../../model/messages/types'
import { followTurn } from '../../../store/agent/teammate-turns'
import { hasMessage } from './compare-messages'
import { nextView, type TeamTranscriptView } from './use-teammate-transcript'

const read = (...ids: string[]) =>
  ids.map((id) => parseAgentMessage({ id, role: 'user', content: id, timestamp: 1 })!)

test('a read without news draws nothing, one with news only what is new', () => {
  const first = nextView({ kind: 'loading' }, read('a', 'b'))
  let view = first
  for (let poll = 0; poll < 10; poll++) view = nextView(view, read('a', 'b'))
  expect(view).toBe(first)
  const failed = nextView(view, null)
  expect(failed).toMatchObject({ refreshFailed: true, messages: { length: 2 } })
  expect(nextView(failed, null)).toBe(failed)
  const grown = nextView(failed, read('a', 'b', 'c'))
  const messagesOf = (one: TeamTranscriptView) => (one.kind === 'messages' ? one.messages : [])
  expect(grown).toMatchObject({ refreshFailed: false, messages: { length: 3 } })
  expect(messagesOf(grown)[0]).toBe(messagesOf(first)[0])
})

const said = (content: string, changes: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id: content, role: 'assistant', content, timestamp: 100_000 },
  ...changes,
})
const long = 'x'.repeat(200)

test.each([
  [true, said('Done.'), said('Done.')],
  [false, said('Done.', { timestamp: 1 }), said('Done.')],
  [true, said(`${long}a`), said(`${long}b`)],
  [false, said('short a'), said('short b')],
  [
    false,
    said('', { toolCalls: [{ id: '1', name: 'ls', arguments: '' }] }),
    said('', { toolCalls: [{ id: '2', name: 'ls', arguments: '' }] }),
  ],
])('the transcript has a message: %s', (has, stored, finished) => {
  expect(hasMessage([stored, ...read('later')], finished)).toBe(has)
})

test.each([
  ['before its first word', '', 1],
  ['after some words', 'I begin.', 2],
])('an answer that failed %s says why, once, and the next one is awaited', (_, text, rows) => {
  const answer = (id: string, said: string, more: object) => ({
    ...{ id, role: 'assistant', timestamp: 1e12, ...more },
    content: [{ type: 'text', text: said }],
  })
  const failed = answer('a', text, { stopReason: 'error', errorMessage: 'Overloaded' })
  const stored = () => parseStoredMessage(failed)
  const shown = nextView({ kind: 'loading' }, stored())
  expect(nextView(shown, stored())).toBe(shown)
  expect(stored().map(({ content }) => content)).toEqual([text, 'Error: Overloaded'].slice(-rows))

  const isStored = (message: object) => {
    const turn = { live: null, finished: null, ends: 0 }
    return hasMessage(stored(), followTurn(turn, { type: 'message_end', message }).finished!)
  }
  expect(isStored(failed)).toBe(true)
  expect(isStored(answer('b', 'Done.', { stopReason: 'stop' }))).toBe(false)
})
