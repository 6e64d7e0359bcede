import { isRecord } from '../../shared/values'
import { readSessionEntriesTail } from './session-file'
import {
  isContentRecord,
  isExitRecord,
  parseLine,
  SESSION_EXIT_MARKER,
  type SessionRecord,
} from './session-records'

/** How far back we look for a last message that is longer than the file's end that we were given. */
const MAX_SEARCH_BYTES = 16 * 1024 * 1024

const timeOf = (record: unknown): number =>
  (isRecord(record) && typeof record.timestamp === 'string' && Date.parse(record.timestamp)) || 0

const isHeader = (record: unknown): record is SessionRecord =>
  isRecord(record) && record.type === 'session'

/**
 * When a session that ends with an exit record was last worked in; undefined for all others. A quit
 * adds that record to every open session, so the file's own time says nothing about them.
 */
export async function closedSessionDate(
  path: string,
  { head, end, isWhole }: { head: string[]; end: Buffer; isWhole: boolean },
): Promise<number | undefined> {
  if (!end.includes(SESSION_EXIT_MARKER)) return undefined
  let isClosed = false
  let content: unknown
  for (const line of end.toString('utf8').split('\n').reverse()) {
    const record = parseLine(line)
    isClosed ||= isExitRecord(record)
    if (!isRecord(record) || !isContentRecord(record)) continue
    content = record
    break
  }
  if (!isClosed) return undefined
  if (!content && !isWhole) {
    content = (await readSessionEntriesTail(path, MAX_SEARCH_BYTES))?.findLast(isContentRecord)
  }
  const header = head.slice(0, 2).map(parseLine).find(isHeader)
  const time = timeOf(content ?? (isWhole && header))
  // A fork begins with copies of older records, and is as new as its header.
  const forkedAt = header?.parentSession ? timeOf(header) : 0
  return time ? Math.max(time, forkedAt) : undefined
}
