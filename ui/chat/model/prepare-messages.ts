import type { ChatMessage, ChatToolCall } from '../../model/messages/types'
import { derived } from './derived'
import { withoutNextStepsCalls } from './next-steps'
import { resultFoldsIntoBadge, toolCallFile } from './tool-vocabulary'

/** A message as a row shows it; a result knows the call that it answers. */
export interface PreparedMessage extends ChatMessage {
  toolFile?: string
  /** Only where the call was one of several, so that the row can say which. */
  toolCallArguments?: string
}

interface IndexedCall {
  call: ChatToolCall
  isOneOfSeveral: boolean
}

/** Pairs results with their calls and parts prose from tool calls. */
export function prepareChatMessages(messages: ChatMessage[]): PreparedMessage[] {
  const shown = withoutNextStepsCalls(messages)
  const calls = new Map<string, IndexedCall>()
  const results = new Map<string, ChatMessage>()
  for (const message of shown) {
    if (message.role === 'assistant') {
      const toolCalls = message.toolCalls ?? []
      for (const call of toolCalls) {
        calls.set(call.id, { call, isOneOfSeveral: toolCalls.length > 1 })
      }
    } else if (message.role === 'toolResult' && message.toolCallId) {
      if (!results.has(message.toolCallId)) results.set(message.toolCallId, message)
    }
  }
  return shown.flatMap((message) => {
    if (message.role === 'assistant' && message.toolCalls?.length) {
      const answers = message.toolCalls.map(({ id }) => results.get(id))
      return derived(prepareChatMessages, message, answers, () =>
        splitProse(withResults(message, answers)),
      )
    }
    const indexed =
      message.role === 'toolResult' && message.toolCallId
        ? calls.get(message.toolCallId)
        : undefined
    if (!indexed) return message
    if (resultFoldsIntoBadge(indexed.call.name)) return []
    return derived(prepareChatMessages, message, [indexed.call, indexed.isOneOfSeveral], () =>
      withCall(message, indexed),
    )
  })
}

function withResults(message: ChatMessage, answers: (ChatMessage | undefined)[]): ChatMessage {
  if (!answers.some(Boolean)) return message
  const toolCalls = message.toolCalls?.map((call, index) => {
    const answer = answers[index]
    if (!answer) return call
    return {
      ...call,
      result: resultFoldsIntoBadge(call.name) ? (call.result ?? answer.content) : undefined,
      isError: call.isError ?? answer.isError ?? false,
    }
  })
  return { ...message, toolCalls }
}

function splitProse(message: ChatMessage): ChatMessage[] {
  if (message.content.trim() === '') return [message]
  const { toolCalls, stopped, ...prose } = message
  const { thinking: _, initiallyShowThinking: __, attachments: ___, ...rest } = message
  return [prose, { ...rest, id: `${message.id}::tools`, content: '' }]
}

function withCall(message: ChatMessage, { call, isOneOfSeveral }: IndexedCall): PreparedMessage {
  const toolFile = toolCallFile(call.name, call.arguments)
  return {
    ...message,
    toolName: call.name,
    ...(toolFile && { toolFile }),
    ...(isOneOfSeveral && { toolCallArguments: call.arguments }),
  }
}
