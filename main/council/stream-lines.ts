import { endedAnswer, isAnswer } from '../../shared/prompts/prompt-outcome'
import type { CouncilMemberId } from '../../shared/types/settings'
import { isRecord, toText } from '../../shared/values'
import { isString } from '../base/arguments'

/** What one event of a member tells. */
export interface StreamText {
  /** The next piece of the plan. */
  plan?: string
  /** Shown while the member works, but no part of the plan. */
  display?: string
  /** The whole plan, in place of its pieces. */
  final?: string
  /**
   * With a message's end: why it failed, or null. With its start blank, since an answer that breaks
   * off is none.
   */
  failure?: string | null
}

type StreamEvent = Record<string, unknown>

function readClaudeEvent({ type, event, result }: StreamEvent): StreamText | null {
  if (type === 'result' && isString(result)) return { final: result }
  if (type !== 'stream_event' || !isRecord(event) || event.type !== 'content_block_delta') {
    return null
  }
  return isRecord(event.delta) && isString(event.delta.text) ? { plan: event.delta.text } : null
}

function readCodexEvent({ type, item }: StreamEvent): StreamText | null {
  if (type !== 'item.completed' || !isRecord(item)) return null
  if (isString(item.text) && item.text) {
    return item.type === 'agent_message'
      ? { plan: item.text, failure: null }
      : { display: `${item.text}\n` }
  }
  return isString(item.summary) && item.summary ? { display: `${item.summary}\n` } : null
}

function readVellEvent(event: StreamEvent): StreamText | null {
  const { type, message, assistantMessageEvent: update } = event
  if (type === 'message_start' && isAnswer(message)) return { failure: '' }
  const answer = endedAnswer(event)
  if (answer) {
    const { stopReason, errorMessage } = answer
    const hasFailed = stopReason === 'error' || stopReason === 'aborted'
    return { failure: hasFailed ? toText(errorMessage) : null }
  }
  if (type !== 'message_update' || !isRecord(update) || !isString(update.delta)) return null
  if (update.type === 'text_delta') return { plan: update.delta }
  return update.type === 'thinking_delta' ? { display: update.delta } : null
}

export const STREAM_READERS: Record<CouncilMemberId, (event: StreamEvent) => StreamText | null> = {
  vell: readVellEvent,
  claude: readClaudeEvent,
  codex: readCodexEvent,
}
