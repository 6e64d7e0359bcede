import { expect, test } from 'vitest'
import type { ChatMessage } from '../../model/messages/types'
import { openStore } from '../testing'

const DELTAS = 6000

/** A long session: 2,000 messages, half of them with a tool call. */
function transcript(): ChatMessage[] {
  return Array.from({ length: 2000 }, (_, index) => ({
    id: `m${index}`,
    role: 'assistant',
    content: `answer ${index}`,
    timestamp: index,
    ...(index % 2 === 0 && {
      toolCalls: [{ id: `t${index}`, name: 'read', arguments: '{}', result: 'text' }],
    }),
  }))
}

test('a long answer streams into a long session without touching it', async () => {
  const { get, set, emit } = await openStore()
  const messages = transcript()
  set({ messages })
  emit({ type: 'agent_start' })
  let offset = 0
  const costs: number[] = []
  for (let index = 0; index < DELTAS; index++) {
    const delta = `word ${index} `
    const event = {
      type: 'message_update',
      assistantMessageEvent: { type: 'text_delta', delta, offset },
    }
    offset += delta.length
    const started = performance.now()
    emit(event)
    costs.push(performance.now() - started)
  }
  expect(get().messages).toBe(messages)
  expect(get().streamingContent).toBe(
    Array.from({ length: DELTAS }, (_, index) => `word ${index} `).join(''),
  )

  // Each delta costs the same, however much text is there already.
  const median = (part: number[]) => part.toSorted((a, b) => a - b)[part.length >> 1]!
  expect(median(costs.slice(-1000))).toBeLessThan(10 * median(costs.slice(1000, 2000)))

  emit({ type: 'agent_end' })
  expect(get().messages).toHaveLength(messages.length + 1)
  for (const [index, message] of messages.entries()) expect(get().messages[index]).toBe(message)
})
