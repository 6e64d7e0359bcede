import { userWords } from '../../../shared/prompts/planning-prompt'
import { shortenedBeginning } from '../../../shared/text/shortened-text'
import { t } from '../../i18n'
import type { ChatMessage } from '../../model/messages/types'
import { imagesOf } from '../../model/prompts/compose-prompt'
import { forkPointForUserMessage } from '../../model/sessions/fork-points'
import { addFailure, addNotice } from '../chat/messages'
import { whileUserStays } from '../shown/questions'
import type { GetStore } from '../store'
import { readMessages } from './stopped-steers'

/** Sends an earlier prompt again with its images, unchanged or with edited text. */
export async function sendAgain(
  get: GetStore,
  message: ChatMessage,
  text = message.content,
): Promise<void> {
  const isImageLost = message.attachments?.some(({ data }) => data === '')
  if (isImageLost) addNotice(get, t('store.messages.imagesNotResent'))
  await get().sendPrompt(text, imagesOf(message))
}

/** The full text of an earlier prompt, even when the chat holds only a truncated copy. */
export async function wholePrompt(
  get: GetStore,
  { id, content }: ChatMessage,
): Promise<string | undefined> {
  if (shortenedBeginning(content) === undefined) return content
  const isStaying = whileUserStays(get)
  await get().loadForkMessages()
  if (!isStaying()) return undefined
  const point = forkPointForUserMessage(readMessages(get()), id, get().forkMessages)
  if (point) return userWords(point.text)
  addFailure(get, t('store.messages.editNotInSession'))
  return undefined
}

export async function retryPrompt(get: GetStore, messageId: string): Promise<void> {
  const message = get().messages.find(({ id }) => id === messageId)
  if (message?.role !== 'user') return
  const text = await wholePrompt(get, message)
  if (text !== undefined) await sendAgain(get, message, text)
}
