import { open } from 'node:fs/promises'
import { readBytes } from './session-file'
import { SESSION_INFO_MARKER, sessionInfoNameFromLine } from './session-records'

const STEP_BYTES = 1024 * 1024
/** Longer than a name record, so that each lies whole in one of the pieces that are searched. */
const OVERLAP_BYTES = 64 * 1024
const REMEMBERED_MAX = 2000

const searched = new Map<string, { size: number; name: string | null }>()

function latestNameIn(bytes: Buffer): string | null | undefined {
  for (let at = bytes.length; at > 0; at--) {
    at = bytes.lastIndexOf(SESSION_INFO_MARKER, at)
    if (at < 0) return undefined
    const lineEnd = bytes.indexOf('\n', at)
    const line = bytes.subarray(
      bytes.lastIndexOf('\n', at) + 1,
      lineEnd < 0 ? bytes.length : lineEnd,
    )
    const name = sessionInfoNameFromLine(line.toString('utf8'))
    if (name !== undefined) return name
  }
  return undefined
}

/** From the end back to a byte. */
async function searchBack(path: string, size: number, until: number) {
  const file = await open(path)
  try {
    for (let end = size; end > until; end -= STEP_BYTES) {
      const start = Math.max(until, end - STEP_BYTES - OVERLAP_BYTES)
      const name = latestNameIn(await readBytes(file, start, end - start))
      if (name !== undefined) return name
    }
    return undefined
  } finally {
    await file.close()
  }
}

/**
 * The last name record of a whole file. Most large sessions have none, and the one that is being
 * worked in grows all the time: of a file searched before, only what came since is read.
 */
export async function findLatestName(path: string, size: number): Promise<string | null> {
  const known = searched.get(path)
  const before = known && known.size <= size ? known : { size: 0, name: null }
  try {
    const found = await searchBack(path, size, Math.max(0, before.size - OVERLAP_BYTES))
    const name = found === undefined ? before.name : found
    searched.delete(path)
    searched.set(path, { size, name })
    if (searched.size > REMEMBERED_MAX) searched.delete(searched.keys().next().value!)
    return name
  } catch {
    return null
  }
}
