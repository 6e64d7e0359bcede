/*
 * Turns a reference from the page into the transcript of one subagent. The parser builds a new
 * object with just the known fields, and the fetch then picks the source by its kind: a request to
 * the agent, the inspect exchange with the extension, or a session file on disk. Only the request
 * to the agent uses the cursor.
 */
import { asRecord, asText } from '../../shared/agent/subagent-tasks'
import type { TranscriptFetchResult, TranscriptRef } from '../../shared/types/workflows'
import { isRecord } from '../../shared/values'
import type { VellRpcManager } from '../agent/run/process-manager'
import { shipMessages, transcriptOfEntries } from '../sessions/live-transcript'
import { readSessionEntries } from '../sessions/session-file'
import { isWithinSessionRoots } from '../sessions/session-roots'
import { fetchInspectTranscript } from './inspect'

const MAX_FOREGROUND_SESSION_BYTES = 8 * 1024 * 1024

const UNAVAILABLE: TranscriptFetchResult = { kind: 'error', code: 'unavailable' }

/** Checks a reference that comes from the page. */
export function parseTranscriptRef(value: unknown): TranscriptRef | null {
  const ref = asRecord(value)
  switch (ref?.kind) {
    case 'qor': {
      const subagentId = asText(ref.subagentId)
      return subagentId ? { kind: 'qor', subagentId } : null
    }
    case 'vell-async': {
      const [asyncId, childId] = [asText(ref.asyncId), asText(ref.childId)]
      // An absent childId passes, but one that is given must come through asText unchanged, so the
      // number 3 is refused.
      if (!asyncId || childId !== ref.childId) return null
      return { kind: 'vell-async', asyncId, ...(childId && { childId }) }
    }
    case 'vell-foreground': {
      const sessionFile = asText(ref.sessionFile)
      // A reference without a file is still valid here; fetching it then answers unavailable.
      if (sessionFile !== ref.sessionFile) return null
      return { kind: 'vell-foreground', ...(sessionFile && { sessionFile }) }
    }
    case 'none':
      return { kind: 'none' }
    default:
      return null
  }
}

export async function fetchSubagentTranscript(
  manager: VellRpcManager,
  ref: TranscriptRef,
  cursor: number,
): Promise<TranscriptFetchResult> {
  switch (ref.kind) {
    case 'qor':
      return fetchQorTranscript(manager, ref.subagentId, cursor)
    case 'vell-async':
      // The cursor isn't passed on, since each inspect reply brings the latest lines afresh.
      return fetchInspectTranscript(manager, ref)
    case 'vell-foreground':
      return fetchForegroundTranscript(ref.sessionFile)
    case 'none':
      return UNAVAILABLE
  }
}

async function fetchQorTranscript(
  manager: VellRpcManager,
  subagentId: string,
  cursor: number,
): Promise<TranscriptFetchResult> {
  // A rejection becomes null, so it ends in the same 'failed' as a refusal.
  const reply = await manager
    .sendCommand({ type: 'get_subagent_messages', subagentId, fromByte: cursor })
    .catch(() => null)
  if (!reply?.success || !isRecord(reply.data)) return { kind: 'error', code: 'failed' }
  const { messages, nextByte, reset } = reply.data
  // It comes back with the next request, which would be refused with any other number.
  const isCursor = typeof nextByte === 'number' && Number.isInteger(nextByte) && nextByte >= 0
  // Messages that aren't a list count as none. With an unusable nextByte the old cursor stands:
  // asked from 500 and told -1, the page goes on from 500.
  return {
    kind: 'messages',
    messages: shipMessages(Array.isArray(messages) ? messages : []),
    nextCursor: isCursor ? nextByte : cursor,
    reset: reset === true,
  }
}

/** The path is whatever a tool's result named. */
async function fetchForegroundTranscript(sessionFile?: string): Promise<TranscriptFetchResult> {
  // The place is checked before anything is read, so a path outside the session folders ends here.
  if (!sessionFile || !isWithinSessionRoots(sessionFile)) return UNAVAILABLE
  // A file over the limit isn't cut short but answered as unavailable.
  return transcriptOfEntries(await readSessionEntries(sessionFile, MAX_FOREGROUND_SESSION_BYTES))
}
