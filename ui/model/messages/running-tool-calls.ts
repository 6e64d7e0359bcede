import type { ChatMessage } from './types'

/** For a turn joined midway: its calls without a result are still running. */
export function markUnansweredToolCallsRunning(messages: ChatMessage[]): ChatMessage[] {
  const answered = new Set(
    messages.filter(({ role }) => role === 'toolResult').map(({ toolCallId }) => toolCallId),
  )
  const turnStart = messages.findLastIndex(({ role }) => role === 'user')
  return replaceChanged(messages, (message, index) => {
    if (index < turnStart || message.role !== 'assistant' || !message.toolCalls) return message
    const toolCalls = replaceChanged(message.toolCalls, (call) =>
      answered.has(call.id) ||
      call.isExecuting ||
      call.result !== undefined ||
      call.isError !== undefined
        ? call
        : { ...call, isExecuting: true },
    )
    return toolCalls === message.toolCalls ? message : { ...message, toolCalls }
  })
}

/** For a tool that ended while its call stands in the loaded history only. */
export function settleRunningToolCall(
  messages: ChatMessage[],
  toolCallId: string,
  isError: boolean,
): ChatMessage[] {
  return replaceChanged(messages, (message) =>
    message.toolCalls?.some((call) => call.id === toolCallId && call.isExecuting)
      ? {
          ...message,
          toolCalls: message.toolCalls.map((call) =>
            call.id === toolCallId ? { ...call, isExecuting: false, isError } : call,
          ),
        }
      : message,
  )
}

export const hasRunningToolCall = (message: ChatMessage | undefined): boolean =>
  message?.toolCalls?.some(({ isExecuting }) => isExecuting) ?? false

/** For a turn that is over, also when its agent was stopped in the middle of a tool. */
export function settleToolCalls(messages: ChatMessage[]): ChatMessage[] {
  return replaceChanged(messages, (message) =>
    hasRunningToolCall(message)
      ? {
          ...message,
          toolCalls: message.toolCalls?.map((call) =>
            call.isExecuting ? { ...call, isExecuting: false } : call,
          ),
        }
      : message,
  )
}

/** Like map, but gives the very input back when no item changed. */
function replaceChanged<Item>(items: Item[], change: (item: Item, index: number) => Item): Item[] {
  let changed: Item[] | undefined
  for (const [index, item] of items.entries()) {
    const next = change(item, index)
    if (next === item) continue
    changed ??= items.slice()
    changed[index] = next
  }
  return changed ?? items
}
