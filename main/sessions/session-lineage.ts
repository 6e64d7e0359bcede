import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { SessionLineageRecord } from '../../shared/types/sessions'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { projectFolders, sessionFilePaths, sessionIdOf } from './session-folders'
import { readSessionMetadataCached } from './session-metadata'
import { getSessionsRoot } from './session-roots'

const LINEAGE_READ_CONCURRENCY = 24
const MAX_LINEAGE_SESSIONS = 2000

async function collectSessionFilePaths(root: string): Promise<string[]> {
  const paths: string[] = []
  for (const name of await projectFolders(root)) {
    paths.push(...(await sessionFilePaths(join(root, name))))
    if (paths.length < MAX_LINEAGE_SESSIONS) continue
    console.warn(
      `[lineage] Session store exceeds ${MAX_LINEAGE_SESSIONS} sessions; the timeline is truncated and some forks will render as roots.`,
    )
    return paths.slice(0, MAX_LINEAGE_SESSIONS)
  }
  return paths
}

async function readRecord(path: string): Promise<SessionLineageRecord | null> {
  const stats = await stat(path).catch(() => null)
  if (!stats) return null
  const { header, name, preview } = await readSessionMetadataCached(path, stats.mtimeMs)
  if (!header) return null
  const { parentSession: parentPath, cwd } = header
  return { sessionId: sessionIdOf(path), path, name, preview, parentPath, cwd }
}

/** Every session with the one that it was forked from. */
export async function readSessionLineage(
  root = getSessionsRoot(),
): Promise<SessionLineageRecord[]> {
  const paths = await collectSessionFilePaths(root)
  const records = await mapWithConcurrency(paths, LINEAGE_READ_CONCURRENCY, readRecord)
  return records.filter((record) => record !== null)
}
