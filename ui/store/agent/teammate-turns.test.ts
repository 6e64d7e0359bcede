import { expect, test } from 'vitest'
import { followTurn, type TeammateTurn } from './teammate-turns'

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
