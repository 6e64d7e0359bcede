import { userWords } from '../../../shared/planning-prompt'
import { shortenedBeginning } from '../../../shared/shortened-text'
import type { ForkPoint } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import type { ChatMessage } from '../messages/types'

export function normalizeForkMessages(raw: unknown): ForkPoint[] {
  if (!Array.isArray(raw)) return []
  return raw.filter(isRecord).flatMap((item) => {
    const entryId = item.entryId ?? item.id
    return typeof entryId === 'string' && entryId !== ''
      ? [{ entryId, text: String(item.text ?? item.content ?? '') }]
      : []
  })
}

/** Aligned from the end, since a history cut short lacks its first messages. */
export function forkPointForUserMessage(
  messages: ChatMessage[],
  messageId: string,
  points: ForkPoint[],
): ForkPoint | null {
  const prompts = messages.filter(({ role, content }) => role === 'user' && content !== '')
  const index = prompts.findIndex(({ id }) => id === messageId)
  if (index < 0) return null
  const point = points[points.length - (prompts.length - index)]
  return point && isSamePrompt(userWords(point.text), userWords(prompts[index]!.content))
    ? point
    : null
}

/** Of a long prompt the page has only the beginning. */
function isSamePrompt(saved: string, shown: string): boolean {
  const beginning = shortenedBeginning(shown)
  return saved === shown || (beginning !== undefined && saved.startsWith(beginning))
}
