import { open, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { exists } from '../base/exists'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { listUnstaged, pathOnDisk } from './changed-paths'

const FILES_AT_ONCE = 16
const PROBE_BYTES = 8192

/** Found without asking git, since this is part of every look at a checkout. */
async function topFolderOf(folder: string): Promise<string> {
  const parent = dirname(folder)
  return parent === folder || (await exists(join(folder, '.git'))) ? folder : topFolderOf(parent)
}

async function hasWindowsLines(path: string | Buffer): Promise<boolean> {
  const file = await open(path).catch(() => null)
  if (!file) return false
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(PROBE_BYTES))
    const start = buffer.subarray(0, bytesRead)
    return start.includes('\r\n') && !start.includes(0)
  } catch {
    return false
  } finally {
    await file.close()
  }
}

/**
 * Those of the changed files that merely got other line endings, which git evens out: its status
 * names them, but nothing of them is to commit.
 */
export async function findRewrittenFiles(
  cwd: string,
  changed: readonly string[],
): Promise<string[]> {
  if (changed.length === 0) return []
  const folder = await topFolderOf(await realpath(cwd))
  const isWindows = await mapWithConcurrency(changed, FILES_AT_ONCE, (path) =>
    hasWindowsLines(pathOnDisk(folder, path)),
  )
  const candidates = changed.filter((_, index) => isWindows[index])
  if (candidates.length === 0) return []
  // It fails where a filter for some file is missing. Then all of them count.
  const differing = await listUnstaged(cwd).catch(() => candidates)
  const differs = new Set(differing)
  return candidates.filter((path) => !differs.has(path))
}
