import { expect, test } from 'vitest'
import type { AgentMessage } from '../../shared/types/agent'
import { toolCallsOf } from './tool-calls'

test('of a history the calls are left, without what they wrote, and the failures', () => {
  const call = (args: object) => ({
    type: 'toolCall' as const,
    id: '1',
    name: 'write',
    arguments: args,
  })
  const messages: AgentMessage[] = [
    { role: 'user', content: 'Do it' },
    {
      role: 'assistant',
      content: [
        { type: 'text', text: 'Yes' },
        call({ path: 'a.txt', content: 'x'.repeat(5000), force: true }),
      ],
    },
    { role: 'assistant', content: 'Done' },
    { role: 'toolResult', toolCallId: '1', content: 'written' },
    { role: 'toolResult', toolCallId: '2', isError: true, content: 'refused' },
  ]
  expect(toolCallsOf(messages)).toEqual([
    { role: 'assistant', content: [call({ path: 'a.txt' })] },
    { role: 'toolResult', toolCallId: '2', isError: true, content: [] },
  ])
})
