import type { Stats } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../../shared/values'
import { parseShallow } from '../../base/parse-shallow'
import type { Fields } from '../fields'
import { type WorkflowWorkspace, workflowRunDirs } from '../projects/workflow-workspaces'

const MAX_RUN_BYTES = 32 * 1024 * 1024
/** What may enter a path and a command. */
const RUN_ID_RE = /^[a-zA-Z0-9._-]{1,200}$/

/**
 * Null for what is not worth reading. A cloned repository can bring anything under such a name:
 * a link to a device, or to one of the system's endless files, which claim to be empty.
 */
export async function statRunFile(path: string): Promise<Stats | null> {
  const stats = await stat(path).catch(() => null)
  return stats?.isFile() && stats.size > 0 && stats.size <= MAX_RUN_BYTES ? stats : null
}

/** Null when the file holds no record; fails when it can't be read. */
export async function readRunFile(path: string): Promise<Fields | null> {
  const text = await readFile(path, 'utf8')
  try {
    const value = parseShallow(text)
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}

/** One run as it is on disk now; its backup stands in while the file is being rewritten. */
export async function readRunRecord(
  workspace: WorkflowWorkspace,
  runId: string,
): Promise<Fields | null> {
  if (!RUN_ID_RE.test(runId)) return null
  for (const folder of await workflowRunDirs(workspace)) {
    for (const path of [join(folder, `${runId}.json`), join(folder, `${runId}.json.bak`)]) {
      const record = (await statRunFile(path)) && (await readRunFile(path).catch(() => null))
      if (record) return record
    }
  }
  return null
}
