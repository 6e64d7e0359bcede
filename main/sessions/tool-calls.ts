import type { AgentMessage } from '../../shared/types/agent'
import { isRecord } from '../../shared/values'

/** Enough for any path. What a call has written to a file may be as long as that file. */
const MAX_ARGUMENT_CHARS = 4096

function shortArguments(value: unknown): unknown {
  if (!isRecord(value)) return {}
  return Object.fromEntries(
    Object.entries(value).filter(
      ([, argument]) => typeof argument === 'string' && argument.length <= MAX_ARGUMENT_CHARS,
    ),
  )
}

/** What is left of a history for who only asks which tools were used on what. */
export function toolCallsOf(messages: readonly AgentMessage[]): AgentMessage[] {
  return messages.flatMap(({ role, content, toolCallId, isError }) => {
    if (role === 'toolResult') return isError ? { role, toolCallId, isError, content: [] } : []
    if (role !== 'assistant' || !Array.isArray(content)) return []
    const calls = content
      .filter((block) => isRecord(block) && block.type === 'toolCall')
      .map((block) => ({ ...block, arguments: shortArguments(block.arguments) }))
    return calls.length > 0 ? { role, content: calls } : []
  })
}
