import type { ChatMessage, ChatToolCall } from '../../model/messages/types'

let ids = 0

export const message = (
  role: ChatMessage['role'],
  content = '',
  changes: Partial<ChatMessage> = {},
): ChatMessage => ({ id: `m${++ids}`, role, content, timestamp: 1, ...changes })

export const call = (
  name: string,
  args: unknown = {},
  changes: Partial<ChatToolCall> = {},
): ChatToolCall => ({
  id: `c${++ids}`,
  name,
  arguments: typeof args === 'string' ? args : JSON.stringify(args),
  ...changes,
})

export const calls = (...toolCalls: ChatToolCall[]) => message('assistant', '', { toolCalls })

export const result = ({ id }: ChatToolCall, content = 'done', isError = false) =>
  message('toolResult', content, { toolCallId: id, isError })
