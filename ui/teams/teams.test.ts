import { afterEach, expect, test, vi } from 'vitest'
import { parseAgentMessage } from '../model/messages/agent-message'
import type { ChatMessage } from '../model/messages/types'
import { followTurn, type TeammateTurn } from '../store/agent/teammate-turns'
import { hasMessage } from './log/compare-messages'
import { nextView, type TeamTranscriptView } from './log/use-teammate-transcript'
import { repeatedly } from './use-repeated-read'

afterEach(() => vi.useRealTimers())

test('one request at a time, an early wish is met after it, and none while it rests', async () => {
  vi.useFakeTimers()
  let asked = 0
  let running = 0
  let most = 0
  const { refresh, rest } = repeatedly(async () => {
    asked++
    most = Math.max(most, ++running)
    await new Promise((resolve) => setTimeout(resolve, 300))
    running--
    return true
  })
  refresh()
  refresh()
  refresh()
  await vi.advanceTimersByTimeAsync(700)
  expect(asked).toBe(2)
  await vi.advanceTimersByTimeAsync(1000)
  expect(asked).toBe(3)
  rest()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(asked).toBe(3)
  refresh()
  await vi.advanceTimersByTimeAsync(300)
  expect([asked, most]).toEqual([4, 1])
  rest()
})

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

const START = { type: 'message_start', message: { role: 'assistant' } }
const update = (event: object) => ({ type: 'message_update', assistantMessageEvent: event })
const text = (delta: string, offset?: number) => update({ type: 'text_delta', delta, offset })
const call = (type: string) => update({ type, toolCall: { id: 'c', name: 'read', arguments: {} } })
const follow = (...events: object[]) =>
  events.reduce<TeammateTurn>((turn, event) => followTurn(turn, event as never), {
    live: null,
    finished: null,
    ends: 0,
  })

test.each([
  ['a repeated piece changes nothing', [START, text('ab', 0), text('ab', 0)], 'ab'],
  ['a piece after a gap is left out', [START, text('ab', 0), text('x', 9)], 'ab'],
  ['a piece without a place goes to the end', [START, text('ab'), text('c')], 'abc'],
  [
    'the whole text settles it',
    [START, text('a'), update({ type: 'text_end', content: 'b' })],
    'b',
  ],
  ['a message without its start is left to the file', [text('ab')], undefined],
  ['a new turn begins empty', [START, text('ab'), { type: 'agent_start' }], undefined],
])('%s', (_, events, content) => {
  expect(follow(...events).live?.content).toBe(content)
})

test('a tool call runs until it is written', () => {
  const states = ['toolcall_start', 'toolcall_end'].map(
    (type) => follow(START, call(type)).live?.toolCalls.get('c')?.isExecuting,
  )
  expect(states).toEqual([true, false])
})

test('a result of a tool asks for a new read and leaves the message', () => {
  const end = { type: 'message_end', message: { role: 'toolResult' } }
  expect(follow(START, text('ab'), end)).toMatchObject({ live: { content: 'ab' }, ends: 1 })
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
