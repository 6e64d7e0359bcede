/*
 * Collects the user messages of a session file that have both an id and a text, reading line by
 * line. The list is cached per path and holds as long as the file's modification time and size
 * both stay the same.
 */
import { stat } from 'node:fs/promises'
import type { ForkPoint } from '../../shared/types/sessions'
import { readLines } from './read-lines'
import { isUserMessageRecord, parseLine, userMessageText } from './session-records'

/** As the agents write it; other lines are never parsed. */
const USER_ROLE_MARKER = '"role":"user"'
const FORK_POINTS_CACHE_MAX = 64

function forkPointFromLine(line: string): ForkPoint | null {
  if (!line.includes(USER_ROLE_MARKER)) return null
  const record = parseLine(line)
  if (!isUserMessageRecord(record)) return null
  const { id } = record as { id?: unknown }
  const text = userMessageText(record)
  // An empty id or a message without text gives no fork point.
  return typeof id === 'string' && id && text !== null ? { entryId: id, text } : null
}

async function readForkPoints(sessionPath: string): Promise<ForkPoint[]> {
  const points: ForkPoint[] = []
  try {
    for await (const line of readLines(sessionPath)) {
      const point = forkPointFromLine(line)
      if (point) points.push(point)
    }
  } catch {
    // An error midway also discards the points found so far.
    return []
  }
  return points
}

const cache = new Map<string, { mtimeMs: number; size: number; points: ForkPoint[] }>()

/** The user messages of a session file from which a new branch can start. */
export async function readForkPointsCached(sessionPath: string): Promise<ForkPoint[]> {
  const stats = await stat(sessionPath).catch(() => null)
  if (!stats) return []
  // Taken before the file is read: if it grows meanwhile, the stored values are already outdated
  // and the next call reads again.
  const { mtimeMs, size } = stats
  const known = cache.get(sessionPath)
  if (known?.mtimeMs === mtimeMs && known.size === size) return known.points
  const points = await readForkPoints(sessionPath)
  // Deleting first moves the path to the end of the Map's order, so the entry evicted below is the
  // one read longest ago.
  cache.delete(sessionPath)
  cache.set(sessionPath, { mtimeMs, size, points })
  if (cache.size > FORK_POINTS_CACHE_MAX) cache.delete(cache.keys().next().value!)
  return points
}
