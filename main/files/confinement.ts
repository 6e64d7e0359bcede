import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { t } from '../../shared/i18n'

const WORKSPACE_ESCAPE_KEYS = {
  read: 'errors.fileService.refusedRead',
  write: 'errors.fileService.refusedWrite',
} as const

export type FileAction = keyof typeof WORKSPACE_ESCAPE_KEYS

export const refusal = (action: FileAction): Error => new Error(t(WORKSPACE_ESCAPE_KEYS[action]))

/** Compares names only; the workspace folder itself is not inside. */
export function isPathInsideWorkspace(workspacePath: string, filePath: string): boolean {
  const below = relative(resolve(workspacePath), resolve(workspacePath, filePath))
  return below !== '' && below !== '..' && !below.startsWith(`..${sep}`) && !isAbsolute(below)
}

/**
 * Where a path leads with every link resolved, also when its last parts don't exist yet.
 * Null for a link into nothing: writing there would create a file who knows where.
 */
async function realpathDeepest(path: string): Promise<string | null> {
  const missing: string[] = []
  for (let current = resolve(path); ; current = dirname(current)) {
    try {
      return join(await realpath(current), ...missing)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    }
    const isDanglingLink = await lstat(current).then(
      (stats) => stats.isSymbolicLink(),
      () => false,
    )
    if (isDanglingLink) return null
    if (dirname(current) === current) return resolve(path)
    missing.unshift(basename(current))
  }
}

/** The absolute path of a file inside the workspace; anything that leads out of it is refused. */
export async function resolveInsideWorkspace(
  workspacePath: string,
  filePath: string,
  action: FileAction,
): Promise<string> {
  if (!isPathInsideWorkspace(workspacePath, filePath)) throw refusal(action)
  const path = resolve(workspacePath, filePath)
  const realRoot = await realpath(workspacePath)
  const realTarget = await realpathDeepest(path)
  if (realTarget === null || !isPathInsideWorkspace(realRoot, realTarget)) throw refusal(action)
  return path
}
