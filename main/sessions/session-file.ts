import { type FileHandle, open } from 'node:fs/promises'
import type { SessionContentState } from '../../shared/types/sessions'
import { readLines } from './read-lines'
import {
  isContentRecord,
  parseLine,
  parseSessionLines,
  type SessionRecord,
  sessionHeaderFromLine,
  userMessageText,
} from './session-records'

// Nothing here fails towards its caller: a file that can't be read answers
// null, "unknown" or nothing. The agents may append while we read.

export const MAX_PREVIEW_SCAN_BYTES = 1024 * 1024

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

async function withFile<T>(
  path: string,
  read: (file: FileHandle, size: number) => Promise<T>,
): Promise<T | null> {
  try {
    const file = await open(path)
    try {
      return await read(file, (await file.stat()).size)
    } finally {
      await file.close()
    }
  } catch {
    return null
  }
}

/** All records of a file, or null when it is larger than the cap or can't be read. */
export function readSessionEntries(
  path: string,
  maxBytes: number,
): Promise<SessionRecord[] | null> {
  return withFile(path, async (file, size) =>
    size > maxBytes ? null : parseSessionLines((await readBytes(file, 0, size)).toString('utf8')),
  )
}

/** The records of the file's last bytes, without the line that the cut went through. */
export function readSessionEntriesTail(
  path: string,
  maxBytes: number,
): Promise<SessionRecord[] | null> {
  return withFile(path, async (file, size) => {
    if (size <= maxBytes) {
      return parseSessionLines((await readBytes(file, 0, size)).toString('utf8'))
    }
    const tail = await readBytes(file, size - maxBytes, maxBytes)
    const lineEnd = tail.indexOf(10)
    return lineEnd < 0 ? [] : parseSessionLines(tail.subarray(lineEnd + 1).toString('utf8'))
  })
}
