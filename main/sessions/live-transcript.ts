import type { AgentMessage } from '../../shared/types/agent'
import type { TranscriptFetchResult } from '../../shared/types/workflows'
import { isRecord } from '../../shared/values'
import { trimMessagePayload } from './message-limits'
import { readSessionEntriesTail } from './session-file'
import type { SessionRecord } from './session-records'

const MAX_LIVE_SESSION_BYTES = 16 * 1024 * 1024
const MAX_MESSAGES = 500

/** The newest messages, each small enough to cross the bridge. */
export const shipMessages = (messages: AgentMessage[]): AgentMessage[] =>
  messages.slice(-MAX_MESSAGES).map(trimMessagePayload)

const isId = (value: unknown) => typeof value === 'string' && value !== ''

/** The page tells by it which rows it has drawn already. */
const messageWithStableId = (message: AgentMessage, entryId: unknown): AgentMessage =>
  isId(message.id) || !isId(entryId) ? message : ({ ...message, id: entryId } as AgentMessage)

/** A session's entries as a whole transcript; null stands for a file that could not be read. */
export function transcriptOfEntries(entries: SessionRecord[] | null): TranscriptFetchResult {
  if (!entries) return { kind: 'error', code: 'unavailable' }
  const messages = entries.flatMap(({ type, id, message }) =>
    type === 'message' && isRecord(message) ? [messageWithStableId(message, id)] : [],
  )
  return { kind: 'messages', messages: shipMessages(messages), nextCursor: 0, reset: true }
}

/** The newest messages of a session that is still being written. The caller has checked the path. */
export async function fetchLiveSessionTranscript(file: string): Promise<TranscriptFetchResult> {
  return transcriptOfEntries(await readSessionEntriesTail(file, MAX_LIVE_SESSION_BYTES))
}
