import { type FileHandle, stat } from 'node:fs/promises'
import type { SessionContentState } from '../../shared/types/sessions'
import { isRecord } from '../../shared/values'
import { readLines } from './read-lines'
import {
  isContentRecord,
  parseLine,
  type SessionRecord,
  sessionHeaderFromLine,
  userMessageText,
} from './session-records'

// Nothing here fails towards its caller: a file that can't be read answers
// null, "unknown" or nothing. The agents may append while we read.

const MAX_PREVIEW_SCAN_BYTES = 1024 * 1024

/** "empty" only when the whole file was read and holds no conversation. */
export async function inspectSessionContent(path: string): Promise<SessionContentState> {
  let hasHeader = false
  let bytes = 0
  try {
    for await (const line of readLines(path)) {
      bytes += Buffer.byteLength(line) + 1
      if (!line.trim()) continue
      if (sessionHeaderFromLine(line)) {
        hasHeader = true
        continue
      }
      const record = parseLine(line)
      if (record === undefined) return 'unknown'
      if (isContentRecord(record)) return 'non-empty'
      if (bytes >= MAX_PREVIEW_SCAN_BYTES) return 'unknown'
    }
  } catch {
    return 'unknown'
  }
  return hasHeader ? 'empty' : 'unknown'
}

/** The first user message that has a text, looked for in the first MiB. */
export async function streamFirstUserMessage(path: string): Promise<string | null> {
  let bytes = 0
  try {
    for await (const line of readLines(path)) {
      bytes += Buffer.byteLength(line) + 1
      const text = userMessageText(parseLine(line))
      if (text !== null) return text
      if (bytes >= MAX_PREVIEW_SCAN_BYTES) return null
    }
  } catch {
    // As when there is none.
  }
  return null
}

/** Fills from a position on, until the length is reached or the file ends. */
export async function readBytes(file: FileHandle, position: number, length: number) {
  const buffer = Buffer.alloc(length)
  let filled = 0
  while (filled < length) {
    const { bytesRead } = await file.read(buffer, filled, length - filled, position + filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return buffer.subarray(0, filled)
}

// Line by line, so that the main thread stays free during the largest of files.
async function collectRecords(path: string, start: number): Promise<SessionRecord[]> {
  const records: SessionRecord[] = []
  // The cut went through the first line.
  let isPartial = start > 0
  for await (const line of readLines(path, start)) {
    const record = isPartial ? undefined : parseLine(line)
    isPartial = false
    if (isRecord(record)) records.push(record)
  }
  return records
}

/** All records of a file, or null when it is larger than the cap or can't be read. */
export async function readSessionEntries(
  path: string,
  maxBytes: number,
): Promise<SessionRecord[] | null> {
  try {
    return (await stat(path)).size > maxBytes ? null : await collectRecords(path, 0)
  } catch {
    return null
  }
}

/** The records of the file's last bytes. */
export async function readSessionEntriesTail(
  path: string,
  maxBytes: number,
): Promise<SessionRecord[] | null> {
  try {
    return await collectRecords(path, Math.max(0, (await stat(path)).size - maxBytes))
  } catch {
    return null
  }
}
