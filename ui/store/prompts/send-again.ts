import { t } from '../../i18n'
import type { ChatMessage } from '../../model/messages/types'
import { imagesOf } from '../../model/prompts/compose-prompt'
import { addNotice } from '../chat/messages'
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
