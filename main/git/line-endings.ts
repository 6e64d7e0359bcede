import { open, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { exists } from '../base/exists'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { listUnstaged, pathOnDisk } from './changed-paths'

const FILES_AT_ONCE = 16
const PROBE_BYTES = 8192
/** Whatever rewrites very many files does so with all of them. */
const MAX_PROBED_FILES = 200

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

async function haveWindowsLines(cwd: string, names: readonly string[]): Promise<boolean> {
  const folder = await topFolderOf(await realpath(cwd))
  const found = await mapWithConcurrency(names, FILES_AT_ONCE, (name) =>
    hasWindowsLines(pathOnDisk(folder, name)),
  )
  return found.includes(true)
}

/**
 * Those of the changed files that merely got other line endings, which git evens out: its status
 * names them, but nothing of them is to commit. Git is only asked where there may be any.
 */
export async function findRewrittenFiles(
  cwd: string,
  changed: readonly string[],
): Promise<string[]> {
  const probed = changed.slice(0, MAX_PROBED_FILES)
  if (probed.length === 0 || !(await haveWindowsLines(cwd, probed))) return []
  // It fails where a filter for some file is missing. Then all of them count.
  const differing = new Set(await listUnstaged(cwd).catch(() => changed))
  return changed.filter((path) => !differing.has(path))
}
