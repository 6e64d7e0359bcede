/*
 * Reads gzipped tar archives held wholly in memory. `unpackGzip` inflates the bytes up to a fixed
 * limit, and `readTarEntries` then walks the result block by block, carrying long names and
 * extended headers over to the entry they describe. Entries are yielded as they are met, so a
 * damaged one throws only after earlier ones were handed out; a caller that wants all or nothing
 * must finish reading before it writes. Paths come out as the archive states them, unchecked.
 */
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'

const BLOCK_SIZE = 512
const DEFAULT_FILE_MODE = 0o644
const DEFAULT_DIRECTORY_MODE = 0o755
const MAX_ENTRY_BYTES = 256 * 1024 * 1024
const MAX_TOTAL_BYTES = 512 * 1024 * 1024
/** Bounds what a small archive can blow up to: the files, with room for headers and long names. */
const MAX_TAR_BYTES = MAX_TOTAL_BYTES + 128 * 1024 * 1024

export interface TarEntry {
  path: string
  type: 'file' | 'directory'
  mode: number
  data?: Buffer
}

class TarArchiveError extends Error {
  override name = 'TarArchiveError'
}

/**
 * A field filled to its last byte has no zero, and is then taken whole.
 */
function textUntilZero(bytes: Buffer): string {
  const end = bytes.indexOf(0)
  return bytes.toString('utf8', 0, end < 0 ? bytes.length : end)
}

/**
 * `755` gives 493, which is 0o755; an empty or unreadable field gives 0.
 */
const octal = (bytes: Buffer) => Number.parseInt(textUntilZero(bytes).trim(), 8) || 0

/** Extended headers: records of "LENGTH KEY=VALUE\n", the length counting the whole record. */
function parsePax(data: Buffer): Map<string, string> {
  const records = new Map<string, string>()
  let start = 0
  while (start < data.length) {
    const blank = data.indexOf(' ', start)
    if (blank < 0) break
    const length = Number.parseInt(data.toString('latin1', start, blank), 10)
    // Also catches NaN. A length of zero would keep `start` where it is and loop forever.
    if (!(length > 0)) break
    // For `12 path=a/b\n` the blank is at 2, the record is bytes 3 to 12, and the next one starts
    // at 12.
    const record = data.toString('utf8', blank + 1, start + length)
    const equals = record.indexOf('=')
    if (equals > 0)
      records.set(record.slice(0, equals), record.slice(equals + 1).replace(/\n$/, ''))
    start += length
  }
  return records
}

/** Files and directories of an unpacked archive, their data as views into it. Links and devices are left out. */
export function* readTarEntries(tar: Buffer): Generator<TarEntry> {
  let longName: string | undefined
  let pax = new Map<string, string>()
  let total = 0
  for (let offset = 0; offset + BLOCK_SIZE <= tar.length; ) {
    const header = tar.subarray(offset, offset + BLOCK_SIZE)
    if (header.every((byte) => byte === 0)) return
    const field = (from: number, to: number) => header.subarray(from, to)
    const mode = octal(field(100, 108))
    const size = octal(field(124, 136))
    const type = String.fromCharCode(header[156]!)
    const name = textUntilZero(field(0, 100))
    const prefix = textUntilZero(field(345, 500))
    // A negative size would move the offset backwards, so it is refused along with the huge ones.
    if (size < 0 || size > MAX_ENTRY_BYTES) throw new TarArchiveError('tar entry is too large')

    const path = longName ?? pax.get('path') ?? (prefix ? `${prefix}/${name}` : name)
    const dataStart = offset + BLOCK_SIZE
    if (dataStart + size > tar.length) throw new TarArchiveError('tar entry is truncated')
    const data = tar.subarray(dataStart, dataStart + size)
    // Data fills whole blocks: size 513 moves on by 1024, size 0 by nothing. This happens before
    // any `continue`, so skipped types advance too.
    offset = dataStart + Math.ceil(size / BLOCK_SIZE) * BLOCK_SIZE

    longName = undefined
    if (type === 'L') {
      longName = textUntilZero(data)
      continue
    }
    if (type === 'x') {
      pax = new Map([...pax, ...parsePax(data)])
      continue
    }
    // Extended headers hold for one entry, even if it is a link that gets left out; otherwise its
    // path would pass to the next file.
    pax = new Map()
    if (type === '0' || type === '\0') {
      total += size
      if (total > MAX_TOTAL_BYTES) throw new TarArchiveError('tar archive is too large')
      yield { path, type: 'file', mode: mode || DEFAULT_FILE_MODE, data }
    } else if (type === '5') {
      yield { path, type: 'directory', mode: mode || DEFAULT_DIRECTORY_MODE }
    }
  }
}

export async function unpackGzip(archive: Uint8Array): Promise<Buffer> {
  try {
    const limits = { maxOutputLength: MAX_TAR_BYTES }
    // Inflating stops at the limit with `ERR_BUFFER_TOO_LARGE`; every other failure is reported as
    // a wrong format.
    return await promisify<Uint8Array, object, Buffer>(gunzip)(archive, limits)
  } catch (error) {
    const tooLarge = (error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE'
    throw new TarArchiveError(tooLarge ? 'tar archive is too large' : 'not a gzipped tar archive')
  }
}
