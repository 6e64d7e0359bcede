import { t } from '../../../shared/i18n'
import { isRecord } from '../../../shared/values'
import { generateId } from '../../ids'
import { parseAgentMessage, parseTimestamp } from './agent-message'
import type { ChatMessage } from './types'

/** How the agents word a plain stop by the user, which is no error. */
const GENERIC_ABORT_MESSAGES = ['Request was aborted', 'Interrupted by user']

function errorTextOf({ stopReason, errorMessage }: Record<string, unknown>): string | null {
  const text = typeof errorMessage === 'string' ? errorMessage : ''
  if (stopReason === 'error') return text || t('store.messages.unknownError')
  const isMeaningful = stopReason === 'aborted' && text && !GENERIC_ABORT_MESSAGES.includes(text)
  return isMeaningful ? text : null
}

/** Why an answer failed. Its time is the answer's, by which a later load knows it again. */
export function failureOf(answer: Record<string, unknown>): ChatMessage | null {
  const detail = errorTextOf(answer)
  if (detail === null) return null
  return {
    id: generateId(),
    role: 'system',
    content: t('store.messages.error', { detail }),
    timestamp: parseTimestamp(answer.timestamp),
    isError: true,
  }
}

/** A message of a stored session, and why it failed if it did: as the chat showed it at the time. */
export function parseStoredMessage(source: unknown): ChatMessage[] {
  const message = parseAgentMessage(source)
  if (!message) return []
  const failure = message.role === 'assistant' && isRecord(source) ? failureOf(source) : null
  if (!failure) return [message]
  // A transcript that grows is read again and again, and its rows are known by their ids.
  const reason = { ...failure, id: `${message.id}::failure` }
  const isBlank = !message.content && !message.thinking && !message.toolCalls && !message.stopped
  return isBlank ? [reason] : [message, reason]
}
