import { shortenedBeginning } from '../../../shared/shortened-text'
import { t } from '../../i18n'
import type { ChatMessage } from '../../model/messages/types'
import { imagesOf } from '../../model/prompts/compose-prompt'
import { savedPrompt } from '../../model/sessions/fork-points'
import { addFailure, addNotice } from '../chat/messages'
import { whileUserStays } from '../shown/questions'
import type { GetStore } from '../store'

/** Sends an earlier prompt with its images, as it was or in other words. */
export async function sendAgain(
  get: GetStore,
  message: ChatMessage,
  text = message.content,
): Promise<void> {
  const isImageLost = message.attachments?.some(({ data }) => data === '')
  if (isImageLost) addNotice(get, t('store.messages.imagesNotResent'))
  await get().sendPrompt(text, imagesOf(message))
}

/** Sends an earlier prompt as it was, also one that the page shows only the beginning of. */
export async function retryPrompt(get: GetStore, messageId: string): Promise<void> {
  const message = get().messages.find(({ id }) => id === messageId)
  if (message?.role !== 'user') return
  if (shortenedBeginning(message.content) === undefined) return sendAgain(get, message)
  const isStaying = whileUserStays(get)
  await get().loadForkMessages()
  if (!isStaying()) return
  const text = savedPrompt(get().messages, messageId, get().forkMessages)
  if (text === undefined) addFailure(get, t('store.messages.editNotInSession'))
  else await sendAgain(get, message, text)
}
