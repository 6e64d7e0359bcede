import type { AgentMessage } from '../../shared/types/agent'
import type { TranscriptFetchResult } from '../../shared/types/workflows'
import { isRecord } from '../../shared/values'
import { trimMessagePayload } from './message-limits'
import { readSessionEntriesTail } from './session-file'

const MAX_LIVE_SESSION_BYTES = 16 * 1024 * 1024
const MAX_MESSAGES = 500

/** The newest messages of a session that is still being written. The caller has checked the path. */
export async function fetchLiveSessionTranscript(file: string): Promise<TranscriptFetchResult> {
  const entries = await readSessionEntriesTail(file, MAX_LIVE_SESSION_BYTES)
  if (!entries) return { kind: 'error', code: 'unavailable' }
  const messages = entries.flatMap(({ type, id, message }): AgentMessage[] =>
    type === 'message' && isRecord(message) ? [{ id, ...message } as AgentMessage] : [],
  )
  return {
    kind: 'messages',
    messages: messages.slice(-MAX_MESSAGES).map(trimMessagePayload),
    nextCursor: 0,
    reset: true,
  }
}
