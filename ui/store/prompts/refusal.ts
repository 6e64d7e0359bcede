import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { t } from '../../i18n'
import type { ChatMessage } from '../../model/messages/types'

export function refusalText(reason: string): string {
  return t('store.messages.error', { detail: reason || t('store.messages.unknownError') })
}

const ID_ENDING = '-prompt-refusal'

export const isRefusalNotice = ({ id }: ChatMessage): boolean => id.endsWith(ID_ENDING)

/** Appends the reason when the agent refused a prompt that main sent, such as a launched task. */
export function withPromptRefusal(
  messages: ChatMessage[],
  runtime: SessionRuntimeInfo | undefined,
): ChatMessage[] {
  if (runtime?.promptRefusal === undefined) return messages
  return [
    ...messages,
    {
      id: runtime.runtimeId + ID_ENDING,
      role: 'system',
      content: refusalText(runtime.promptRefusal),
      timestamp: Date.now(),
      isError: true,
    },
  ]
}
