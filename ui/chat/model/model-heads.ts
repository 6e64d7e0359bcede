import type { ChatMessage } from '../../model/messages/types'
import type { ChatRenderItem } from './group-messages'

type Named = Pick<ChatMessage, 'provider' | 'model'>

export const isSameModel = (one: Named | undefined, other: Named | undefined): boolean =>
  one?.model === other?.model && (one?.provider ?? '') === (other?.provider ?? '')

/** The one model that all of a run's answers name. */
export function sharedModel(
  run: ChatMessage[],
): { provider: string | undefined; model: string } | undefined {
  const named = run.flatMap(({ role, provider, model }) =>
    role === 'assistant' && model ? [{ provider, model }] : [],
  )
  return named.every((other) => isSameModel(other, named[0])) ? named[0] : undefined
}

/** For each row, whether the answer above it in the same turn names its model already. */
export function repeatsModel(items: ChatRenderItem[], isThinkingOn: boolean): boolean[] {
  let named: Named | undefined
  return items.map((item) => {
    const run = item.kind === 'message' ? [item.message] : item.messages
    if (run[0]?.role === 'user') named = undefined
    const model = sharedModel(run)
    if (!model) return false
    const isRepeated = named !== undefined && isSameModel(named, model)
    if (run.some((message) => isShown(message, isThinkingOn))) named = model
    return isRepeated
  })
}

/** The model under which a turn's next answer goes on. */
export function modelOfTurn(messages: ChatMessage[], isThinkingOn: boolean): Named | undefined {
  const last = messages.findLast(
    (message) => message.role === 'user' || (message.model && isShown(message, isThinkingOn)),
  )
  return last?.role === 'assistant' ? last : undefined
}

/** An answer of nothing but hidden thinking is hidden whole, with the name above it. */
const isShown = ({ content, toolCalls }: ChatMessage, isThinkingOn: boolean) =>
  isThinkingOn || content.trim() !== '' || (toolCalls ?? []).length > 0
