import { readLines } from './read-lines'
import { sessionInfoNameFromLine } from './session-records'

/** Longer than a name record: one that was half written at the last search is found by the next. */
const OVERLAP_BYTES = 64 * 1024
const REMEMBERED_MAX = 2000

const searched = new Map<string, { size: number; name: string | null }>()

/**
 * The last name record of a whole file. Most large sessions have none, and the one that is being
 * worked in grows all the time: of a file searched before, only what came since is read.
 */
export async function findLatestName(path: string, size: number): Promise<string | null> {
  const before = searched.get(path)
  const isGrown = before !== undefined && before.size <= size
  let latest = isGrown ? before.name : null
  try {
    const start = isGrown ? Math.max(0, before.size - OVERLAP_BYTES) : 0
    for await (const line of readLines(path, start)) {
      const name = sessionInfoNameFromLine(line)
      if (name !== undefined) latest = name
    }
  } catch {
    return null
  }
  searched.delete(path)
  searched.set(path, { size, name: latest })
  if (searched.size > REMEMBERED_MAX) searched.delete(searched.keys().next().value!)
  return latest
}
