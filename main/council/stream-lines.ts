import type { CouncilMemberId } from '../../shared/types/settings'
import { isRecord, parseRecord } from '../../shared/values'
import { isString } from '../base/arguments'

/** What one line of a member's output holds. */
export interface StreamText {
  /** The next piece of the plan. */
  plan?: string
  /** Shown while the member works, but no part of the plan. */
  display?: string
  /** The whole plan, in place of its pieces. */
  final?: string
}

function parseClaudeStreamLine(line: string): StreamText | null {
  const { type, event, result } = parseRecord(line) ?? {}
  if (type === 'result' && isString(result)) return { final: result }
  if (type !== 'stream_event' || !isRecord(event) || event.type !== 'content_block_delta') {
    return null
  }
  return isRecord(event.delta) && isString(event.delta.text) ? { plan: event.delta.text } : null
}

function parseCodexStreamLine(line: string): StreamText | null {
  const { type, item } = parseRecord(line) ?? {}
  if (type !== 'item.completed' || !isRecord(item)) return null
  if (isString(item.text) && item.text) {
    return item.type === 'agent_message' ? { plan: item.text } : { display: `${item.text}\n` }
  }
  return isString(item.summary) && item.summary ? { display: `${item.summary}\n` } : null
}

function parseVellStreamLine(line: string): StreamText | null {
  const { type, assistantMessageEvent: update } = parseRecord(line) ?? {}
  if (type !== 'message_update' || !isRecord(update) || !isString(update.delta)) return null
  if (update.type === 'text_delta') return { plan: update.delta }
  return update.type === 'thinking_delta' ? { display: update.delta } : null
}

export const STREAM_PARSERS: Record<CouncilMemberId, (line: string) => StreamText | null> = {
  vell: parseVellStreamLine,
  claude: parseClaudeStreamLine,
  codex: parseCodexStreamLine,
}
