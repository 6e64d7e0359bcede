import { expect, test } from 'vitest'
import type { ChatMessage } from '../../model/messages/types'
import { findLandmark, landmarkOf } from './landmark'

const message = (id: string, timestamp: number, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  role: 'user',
  content: 'go on',
  timestamp,
  ...more,
})
const calls = (id: string) => ({
  role: 'assistant' as const,
  content: '',
  toolCalls: [{ id, name: 'read', arguments: '{}' }],
})

test.each([
  ['of several prompts alike, the nearest in time', message('', 290), 'third'],
  ['an answer that was written on', message('', 500, { role: 'assistant', content: 'On' }), 'text'],
  ['tool calls', message('', 900, calls('b')), 'calls'],
  ['a message that is gone', message('', 300, { content: 'stop' }), undefined],
])('a reloaded history still has %s', (_, left, found) => {
  const reloaded = [
    message('first', 100),
    message('second', 200),
    message('third', 300),
    message('text', 400, { role: 'assistant', content: 'On it.' }),
    message('calls', 500, calls('b')),
    message('later', 900, calls('c')),
  ]
  expect(findLandmark(reloaded, landmarkOf(left))?.id).toBe(found)
})
