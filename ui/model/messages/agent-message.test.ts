import { expect, test } from 'vitest'
import { parseAgentMessage, parseTimestamp } from './agent-message'
import { CLAUDE_CLI_PROVIDER_ID, splitClaudeCliMarkers } from './claude-cli-markers'
import { markUnansweredToolCallsRunning, settleRunningToolCall } from './running-tool-calls'
import type { ChatMessage } from './types'

const marker = (rest: string) => `[Claude Code · ${rest}`
const split = (text: string, streaming = false) =>
  splitClaudeCliMarkers(text, CLAUDE_CLI_PROVIDER_ID, streaming)

test('inline tool calls leave the text and find their results', () => {
  const text = `Reading.${marker('Read #t1 {"path":"a}\\"{.md"}]')} Done.${marker('result #t1 {"summary":"12 lines"}]')}`
  expect(split(text)).toEqual({
    content: 'Reading. Done.',
    toolCalls: [
      {
        id: 't1',
        name: 'Read',
        arguments: '{"path":"a}\\"{.md"}',
        result: '12 lines',
        isError: false,
      },
    ],
  })
  expect(splitClaudeCliMarkers(text, 'other')).toEqual({ content: text, toolCalls: [] })
})

test.each([
  ['cut off in its object', `A ${marker('Read {"path"')}`, 'A ', 0],
  ['cut off after its name', `A ${marker('Read')}`, 'A ', 0],
  ['that only looks like one', `A ${marker('Read a book]')}`, `A ${marker('Read a book]')}`, 0],
  ['with a broken object', `A ${marker('Read {x}]')}`, `A ${marker('Read {x}]')}`, 0],
  ['without an id', `A ${marker('Read]')}${marker('Read]')}`, 'A ', 2],
  ['with the result of no call', `A${marker('result #x {}]')}`, 'A', 0],
])('a marker %s', (_what, text, content, calls) => {
  const found = split(text)
  expect(found.content).toBe(content)
  expect(found.toolCalls.map(({ id }) => id)).toEqual(
    Array.from({ length: calls }, (_, index) => `claude-cli-${index}`),
  )
})

test('the beginning of a marker is held back while it streams', () => {
  expect(split('text [Claude Co', true).content).toBe('text ')
  expect(split('text [Claude Co').content).toBe('text [Claude Co')
})

test.each([
  [1_700_000_000, 1_700_000_000_000],
  ['1700000000', 1_700_000_000_000],
  [1_700_000_000_000, 1_700_000_000_000],
  ['2023-11-14T22:13:20.000Z', 1_700_000_000_000],
])('the time %j is read', (raw, expected) => expect(parseTimestamp(raw)).toBe(expected))

test('a time that cannot be read is now', () => {
  const before = Date.now()
  for (const raw of ['', 'soon', null, Number.NaN, -9e15, 9e15]) {
    expect(parseTimestamp(raw)).toBeGreaterThanOrEqual(before)
  }
})

test('agent messages become chat messages', () => {
  const images = [
    { type: 'image', mimeType: 'image/png', data: 'A' },
    { type: 'image', data: 1 },
    { type: 'image', mimeType: 'image/svg+xml', data: 'A' },
  ]
  expect(
    parseAgentMessage({ id: 5, role: 'user', content: [{ type: 'text', text: 'hi' }, ...images] }),
  ).toMatchObject({
    id: '5',
    content: 'hi',
    attachments: [
      { name: 'Image 1', data: 'A' },
      { name: 'Image 2', data: '' },
    ],
  })
  expect(
    parseAgentMessage({
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: '' },
        { type: 'toolCall', id: 't', name: 'ls' },
      ],
      stopReason: 'aborted',
    }),
  ).toMatchObject({
    content: '',
    thinking: '',
    stopped: true,
    toolCalls: [{ id: 't', name: 'ls', arguments: '{}' }],
  })
  for (const other of [null, 'text', {}, { role: 'system' }])
    expect(parseAgentMessage(other)).toBeNull()
})

test.each([
  ['\x1b[1;31mred\x1b[0m', 'red'],
  ['\x1b]8;;https://a.b\x1b\\link\x1b]8;;\x1b\\ and', 'link and'],
  ['\x1b]0;title\x07\x1b[?25l\x1b[2K\x1b(Bdone\x1b[38:5:1m!', 'done!'],
  ['a[1m and \x1b', 'a[1m and \x1b'],
  [`a${'\u0301'.repeat(50_000)}b`, `a${'\u0301'.repeat(16)}b`],
])('what a tool put out as %j shows as %j', (text, shown) => {
  const content = [{ type: 'text', text }]
  expect(parseAgentMessage({ role: 'toolResult', content })?.content).toBe(shown)
})

test("only the last turn's unanswered calls are marked as running", () => {
  const withCalls = (id: string, ...calls: string[]): ChatMessage => ({
    id,
    role: 'assistant',
    content: '',
    timestamp: 1,
    toolCalls: calls.map((call) => ({ id: call, name: 'ls', arguments: '{}' })),
  })
  const message = (role: ChatMessage['role'], toolCallId?: string): ChatMessage => ({
    id: role,
    role,
    content: 'x',
    timestamp: 1,
    toolCallId,
  })
  const messages = [
    withCalls('1', 'a'),
    message('user'),
    withCalls('2', 'b', 'c'),
    message('toolResult', 'b'),
  ]
  const marked = markUnansweredToolCallsRunning(messages)
  expect(marked[0]).toBe(messages[0])
  expect(marked[2]?.toolCalls?.map(({ isExecuting }) => isExecuting)).toEqual([undefined, true])
  expect(markUnansweredToolCallsRunning(marked)).toBe(marked)

  const settled = settleRunningToolCall(marked, 'c', true)
  expect(settled[2]?.toolCalls?.[1]).toMatchObject({ isExecuting: false, isError: true })
  expect(settleRunningToolCall(settled, 'c', true)).toBe(settled)
})
