import { userWords } from '../../../shared/prompts/planning-prompt'
import { shortenedBeginning } from '../../../shared/text/shortened-text'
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

/**
 * Counted from the end among those of the same words: a history cut short lacks its first messages,
 * and the chat also shows prompts that the session never got, such as a refused one.
 */
export function forkPointForUserMessage(
  messages: ChatMessage[],
  messageId: string,
  points: ForkPoint[],
): ForkPoint | null {
  const prompts = messages.filter(({ role, content }) => role === 'user' && content !== '')
  const place = prompts.findIndex(({ id }) => id === messageId)
  if (place < 0) return null
  const words = userWords(prompts[place]!.content)
  const isSame = (text: string) => isSamePrompt(userWords(text), words)
  const later = prompts.slice(place + 1).filter(({ content }) => isSame(content))
  return points.filter(({ text }) => isSame(text)).at(-1 - later.length) ?? null
}

/** Of a long prompt the page has only the beginning. */
export function isSamePrompt(saved: string, shown: string): boolean {
  const beginning = shortenedBeginning(shown)
  return saved === shown || (beginning !== undefined && saved.startsWith(beginning))
}
