import { expect, test } from 'vitest'
import type { AgentEvent } from '../../../shared/types/agent'
import { EventJoiner } from '../rpc/event-joiner'
import { OutputPace } from './output-pace'

const delta = (text: string, offset: number, type = 'text_delta', contentIndex = 0) => ({
  type: 'message_update',
  assistantMessageEvent: { type, contentIndex, delta: text, offset },
})

test('pieces of text that arrive together are one event, in their place among others', () => {
  const seen: AgentEvent[] = []
  const joiner = new EventJoiner((event) => seen.push(event))
  const end = { type: 'message_end' }
  for (const event of [delta('a', 0), delta('b', 1), delta('t', 0, 'thinking_delta')]) {
    joiner.take(event)
  }
  for (const event of [delta('c', 2), delta('d', 0, 'text_delta', 1), end, delta('e', 0)]) {
    joiner.take(event)
  }
  joiner.flush()
  joiner.flush()
  expect(seen).toEqual([
    delta('ab', 0),
    delta('t', 0, 'thinking_delta'),
    delta('c', 2),
    delta('d', 0, 'text_delta', 1),
    end,
    delta('e', 0),
  ])
})

const report = (toolCallId: string, text: string, details?: object) => ({
  type: 'tool_execution_update',
  toolCallId,
  partialResult: { content: text ? [{ type: 'text', text }] : [], ...(details && { details }) },
})

test('of what each tool reports at once the last is all, but for what it leaves out', () => {
  const seen: AgentEvent[] = []
  const joiner = new EventJoiner((event) => seen.push(event))
  const end = { type: 'tool_execution_end', toolCallId: '1' }
  for (const event of [report('1', 'a'), report('2', 'A'), delta('t', 0), report('1', 'ab')]) {
    joiner.take(event)
  }
  for (const event of [report('2', 'AB', { by: 1 }), report('1', '', { by: 2 })]) joiner.take(event)
  for (const event of [end, report('1', 'again')]) joiner.take(event)
  joiner.flush()
  expect(seen).toEqual([
    delta('t', 0),
    report('2', 'AB', { by: 1 }),
    report('1', 'ab', { by: 2 }),
    end,
    report('1', 'again'),
  ])
})

test('a flood is read at the pace of the page, a busy turn at once', () => {
  const pace = new OutputPace(0)
  expect(pace.restAfter(1000, 0)).toBe(0)
  expect(pace.restAfter(300, 0)).toBe(600)
  expect(pace.restAfter(0, 600)).toBe(0)
  expect(pace.restAfter(900, 60_000)).toBe(0)
})
