import { readBridgeError } from '../shared/bridge/coded-error'
import { t } from './i18n'

/** What a failed request tells the user: its message without the bridge's own words. */
export function formatIpcError(error: unknown): string {
  return readBridgeError(error).message
}

/** An agent that refuses a command answers so instead of failing the call. */
export function expectSuccess<Reply extends { success: boolean; error?: string }>(
  reply: Reply,
): Reply {
  if (!reply.success) throw new Error(reply.error || t('store.messages.unknownError'))
  return reply
}

/** For work whose outcome reaches the page by another road, if at all. */
export function inBackground(work: Promise<unknown>): void {
  work.catch(() => {})
}

/** The reason of an answer that is a refusal instead of the record asked for; null for the record. */
export function refusalOf(answer: object): string | null {
  if (!('success' in answer) || answer.success !== false) return null
  return 'error' in answer && typeof answer.error === 'string' ? answer.error : ''
}
