import { settleRunningToolCall } from '../../model/messages/running-tool-calls'
import type { ChatMessage } from '../../model/messages/types'
import type { StreamingToolCall, StreamingToolCalls } from '../shown/live-turn'
import { resultMessage } from './turn'

// A turn that is joined midway has its first tool calls in the loaded history, and goes on there.

export const runsInHistory = (messages: ChatMessage[], id: string): boolean =>
  messages.some(({ toolCalls }) => toolCalls?.some((call) => call.id === id && call.isExecuting))

export function endInHistory(
  messages: ChatMessage[],
  id: string,
  call: StreamingToolCall,
): ChatMessage[] {
  const settled = settleRunningToolCall(messages, id, call.isError === true)
  return settled === messages ? messages : [...settled, ...resultMessage([id, call])]
}

/** Each call that the chat heard of before the history came is drawn once, as far as it has got. */
export function moveIntoHistory(
  history: ChatMessage[],
  live: StreamingToolCalls,
): { messages: ChatMessage[]; streamingToolCalls: StreamingToolCalls } {
  const ids = new Set(history.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)))
  const known = [...live].filter(([id]) => ids.has(id))
  if (known.length === 0) return { messages: history, streamingToolCalls: live }
  return {
    messages: known
      .filter(([, { isExecuting }]) => !isExecuting)
      .reduce((messages, [id, call]) => endInHistory(messages, id, call), history),
    streamingToolCalls: new Map([...live].filter(([id]) => !ids.has(id))),
  }
}
