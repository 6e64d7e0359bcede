import type { ChatMessage, ChatToolCall } from '../../model/messages/types'
import { parseJson, toolCommand } from '../model/tool-vocabulary'

function formatToolCallArgs(argumentsText: string): string {
  const args = parseJson(argumentsText)
  return args === undefined ? argumentsText : JSON.stringify(args, null, 2)
}

export function toolCallCopyText(call: Pick<ChatToolCall, 'arguments'>): string {
  return toolCommand(call.arguments) ?? formatToolCallArgs(call.arguments)
}

export function groupCopyText(messages: ChatMessage[]): string {
  return messages
    .flatMap(({ role, content, toolCalls = [] }) => {
      if (role === 'toolResult') return content
      return role === 'assistant' ? toolCalls.map(toolCallCopyText) : []
    })
    .join('\n\n')
}
