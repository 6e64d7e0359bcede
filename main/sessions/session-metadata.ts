import { open } from 'node:fs/promises'
import { sessionPreview } from '../../shared/prompts/session-preview'
import type { SessionContentState } from '../../shared/types/sessions'
import { closedSessionDate } from './closed-session-date'
import { findLatestName } from './latest-name'
import { inspectSessionContent, readBytes, streamFirstUserMessage } from './session-file'
import {
  isContentRecord,
  isUserMessageRecord,
  parseLine,
  SESSION_INFO_MARKER,
  type SessionHeader,
  sessionHeaderFromLine,
  sessionInfoNameFromLine,
  titleNameFromLine,
  userMessageText,
} from './session-records'

export interface SessionMetadata {
  header: SessionHeader | null
  name: string | null
  preview: string | null
  contentState: SessionContentState
  /** Only where the file's own time isn't that of the last work in it. */
  usedAt?: number
}

const HEAD_SCAN_BYTES = 32 * 1024
const TAIL_SCAN_BYTES = 256 * 1024
/** Room for the whole lineage beside the list: one file more than fits, and every read misses. */
const METADATA_CACHE_MAX = 4000

interface LineScan {
  header: SessionHeader | null
  text: string | null
  hasUserMessage: boolean
  hasContent: boolean
  parseFailed: boolean
  /** Of the last name record: its name, null where it clears the name, undefined without one. */
  name: string | null | undefined
  title: string | null | undefined
}

function scanLines(
  lines: string[],
  { skipFirst = false, wantName = true }: { skipFirst?: boolean; wantName?: boolean } = {},
): LineScan {
  const scan: LineScan = {
    header: null,
    text: null,
    hasUserMessage: false,
    hasContent: false,
    parseFailed: false,
    name: undefined,
    title: undefined,
  }
  for (const [index, line] of lines.entries()) {
    if ((index === 0 && skipFirst) || !line.trim()) continue
    const name = wantName ? sessionInfoNameFromLine(line) : undefined
    if (name !== undefined) {
      scan.name = name
      continue
    }
    if (index === 0) {
      scan.title = titleNameFromLine(line)
      if (scan.title !== undefined) continue
    }
    if (!scan.header) {
      scan.header = sessionHeaderFromLine(line) ?? null
      if (scan.header) continue
    }
    if (!scan.hasUserMessage) {
      const record = parseLine(line)
      if (record === undefined) {
        scan.parseFailed = true
        continue
      }
      if (isContentRecord(record)) scan.hasContent = true
      if (isUserMessageRecord(record)) {
        scan.hasUserMessage = true
        scan.text = userMessageText(record)
      }
    }
    if (!wantName && scan.header && scan.hasUserMessage) break
  }
  return scan
}

interface FileWindows {
  head: string[]
  headHasName: boolean
  /** Only of a file too large to read whole, and only when a name stands in it. */
  tail: string[] | null
  /** The last bytes that were read. */
  end: Buffer
  isWhole: boolean
  size: number
}

async function readWindows(path: string, wholeLimit: number, tailBytes: number) {
  let file: Awaited<ReturnType<typeof open>>
  try {
    file = await open(path)
  } catch {
    return null
  }
  try {
    const { size } = await file.stat()
    if (size === 0) return null
    const isWhole = size <= wholeLimit
    const headLength = isWhole ? size : HEAD_SCAN_BYTES
    const headBytes = await readBytes(file, 0, headLength)
    const head = headBytes.toString('utf8').split('\n')
    // The cut went through the last line.
    if (!isWhole && headBytes.length === headLength) head.pop()
    const windows: FileWindows = {
      head,
      headHasName: headBytes.includes(SESSION_INFO_MARKER),
      tail: null,
      end: headBytes,
      isWhole,
      size,
    }
    if (!isWhole && tailBytes > 0) {
      const bytes = await readBytes(file, size - tailBytes, tailBytes)
      windows.end = bytes
      if (bytes.includes(SESSION_INFO_MARKER)) windows.tail = bytes.toString('utf8').split('\n')
    }
    return windows
  } catch {
    return null
  } finally {
    await file.close().catch(() => {})
  }
}

/** Header, name, preview and content state at the price of a bounded read in all common cases. */
export async function readSessionMetadata(path: string): Promise<SessionMetadata> {
  const windows = await readWindows(path, HEAD_SCAN_BYTES + TAIL_SCAN_BYTES, TAIL_SCAN_BYTES)
  if (!windows) return { header: null, name: null, preview: null, contentState: 'unknown' }
  const { isWhole } = windows
  const scan = scanLines(windows.head, { wantName: windows.headHasName })

  let name = windows.tail ? scanLines(windows.tail, { skipFirst: true }).name : undefined
  if (name === undefined) name = scan.name
  if (name === undefined && !isWhole && scan.title === undefined) {
    name = await findLatestName(path, windows.size)
  }

  const text = scan.text ?? (isWhole ? null : await streamFirstUserMessage(path))

  let contentState: SessionContentState
  if (scan.hasContent) contentState = 'non-empty'
  else if (!isWhole) contentState = await inspectSessionContent(path)
  else contentState = scan.header && !scan.parseFailed ? 'empty' : 'unknown'

  return {
    header: scan.header,
    name: name ?? scan.title ?? null,
    preview: text === null ? null : sessionPreview(text),
    contentState,
    usedAt: await closedSessionDate(path, windows),
  }
}

const cache = new Map<string, { mtimeMs: number; metadata: SessionMetadata }>()

export async function readSessionMetadataCached(
  path: string,
  mtimeMs: number,
): Promise<SessionMetadata> {
  const known = cache.get(path)
  if (known?.mtimeMs === mtimeMs) return known.metadata
  const metadata = await readSessionMetadata(path)
  cache.delete(path)
  cache.set(path, { mtimeMs, metadata })
  if (cache.size > METADATA_CACHE_MAX) cache.delete(cache.keys().next().value!)
  return metadata
}

export async function readFirstUserMessage(path: string): Promise<string | null> {
  const windows = await readWindows(path, HEAD_SCAN_BYTES, 0)
  if (!windows) return null
  const { text } = scanLines(windows.head, { wantName: false })
  return text ?? (windows.isWhole ? null : streamFirstUserMessage(path))
}
