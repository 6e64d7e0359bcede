import { stat } from 'node:fs/promises'
import { readSessionEntries } from '../../sessions/session-file'
import { WORKFLOW_SESSION_PREFIX } from '../../sessions/session-records'
import { stringValue } from '../fields'
import { entryLength } from './history'
import { type SessionTranscript, sessionTranscript } from './session-transcript'

const MAX_PERSISTED_SESSION_FILE_BYTES = 4 * 1024 * 1024
const MAX_PERSISTED_SESSION_CACHE_BYTES = 32 * 1024 * 1024
const PERSISTED_SESSION_ENTRY_OVERHEAD_BYTES = 512
const BYTES_PER_CHAR = 2

export interface PersistedWorkflowSession extends SessionTranscript {
  sessionName: string
}

interface CacheEntry {
  stamp: string
  bytes: number
  value: PersistedWorkflowSession | null
}

/** From the least to the most recently used. */
const persistedSessionCache = new Map<string, CacheEntry>()
let persistedSessionCacheBytes = 0
const reads = new Map<string, Promise<PersistedWorkflowSession | null>>()

/**
 * Null for any session but a workflow's. Of those others only that much is remembered: their
 * contents would push the wanted ones out of the cache at every poll.
 */
export function readPersistedSession(file: string): Promise<PersistedWorkflowSession | null> {
  const read = reads.get(file) ?? readChanged(file).finally(() => reads.delete(file))
  reads.set(file, read)
  return read
}

async function readChanged(file: string): Promise<PersistedWorkflowSession | null> {
  const stats = await stat(file).catch(() => null)
  if (!stats) return null
  const stamp = `${stats.mtimeMs}:${stats.size}`
  const known = persistedSessionCache.get(file)
  if (known?.stamp === stamp) return cachePersistedSession(file, stamp, known.value)
  if (stats.size > MAX_PERSISTED_SESSION_FILE_BYTES) return cachePersistedSession(file, stamp, null)

  const records = await readSessionEntries(file, MAX_PERSISTED_SESSION_FILE_BYTES)
  if (!records) return null
  const sessionName = stringValue(records.findLast(({ type }) => type === 'session_info')?.name)
  const value = sessionName?.startsWith(WORKFLOW_SESSION_PREFIX)
    ? { sessionName, ...sessionTranscript(records) }
    : null
  return cachePersistedSession(file, stamp, value)
}

function cachePersistedSession(file: string, stamp: string, value: CacheEntry['value']) {
  forget(file)
  const bytes = persistedSessionBytes(file, value)
  persistedSessionCache.set(file, { stamp, bytes, value })
  persistedSessionCacheBytes += bytes
  for (const oldest of persistedSessionCache.keys()) {
    if (persistedSessionCacheBytes <= MAX_PERSISTED_SESSION_CACHE_BYTES) break
    forget(oldest)
  }
  return value
}

function forget(file: string): void {
  persistedSessionCacheBytes -= persistedSessionCache.get(file)?.bytes ?? 0
  persistedSessionCache.delete(file)
}

function persistedSessionBytes(file: string, value: CacheEntry['value']): number {
  let chars = file.length
  if (value) {
    chars += value.sessionName.length + value.firstUserText.length
    for (const entry of value.history) chars += entryLength(entry)
  }
  return PERSISTED_SESSION_ENTRY_OVERHEAD_BYTES + chars * BYTES_PER_CHAR
}
