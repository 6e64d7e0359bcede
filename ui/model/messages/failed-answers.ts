import { t } from '../../../shared/i18n'
import type { AgentMessage } from '../../../shared/types/agent'
import { isRecord } from '../../../shared/values'
import { parseAgentMessage } from './agent-message'
import type { ChatMessage } from './types'

/** How the agents word a plain stop by the user, which is no error. */
const GENERIC_ABORT_MESSAGES = ['Request was aborted', 'Interrupted by user']

export function turnErrorText({ stopReason, errorMessage }: AgentMessage): string | null {
  const text = typeof errorMessage === 'string' ? errorMessage : ''
  if (stopReason === 'error') return text || t('store.messages.unknownError')
  const isMeaningful = stopReason === 'aborted' && text && !GENERIC_ABORT_MESSAGES.includes(text)
  return isMeaningful ? text : null
}

/** A message of a stored session, and why it failed if it did: as the chat showed it at the time. */
export function parseStoredMessage(source: unknown): ChatMessage[] {
  const message = parseAgentMessage(source)
  if (!message) return []
  const error =
    message.role === 'assistant' && isRecord(source) ? turnErrorText(source as AgentMessage) : null
  if (error === null) return [message]
  const failure: ChatMessage = {
    id: `${message.id}-failure`,
    role: 'system',
    content: t('store.messages.error', { detail: error }),
    timestamp: message.timestamp,
    isError: true,
  }
  const isBlank = !message.content && !message.thinking && !message.toolCalls && !message.stopped
  return isBlank ? [failure] : [message, failure]
}
