import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { t } from '../../shared/i18n'
import { isMissing } from './exists'

const WORKSPACE_ESCAPE_KEYS = {
  read: 'errors.fileService.refusedRead',
  write: 'errors.fileService.refusedWrite',
} as const

export type FileAction = keyof typeof WORKSPACE_ESCAPE_KEYS

export const refusal = (action: FileAction): Error => new Error(t(WORKSPACE_ESCAPE_KEYS[action]))

/**
 * For folders that agents and we fill: the folder itself counts, an entry whose name begins with two
 * dots doesn't. Compares names only: resolve links first where they matter.
 */
export function isPathWithin(path: string, folder: string): boolean {
  const below = relative(resolve(folder), resolve(path))
  return below === '' || !(isAbsolute(below) || below.startsWith('..'))
}

/** For the user's folder, which may hold any name but is no file itself. Compares names only. */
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
      if (!isMissing(error)) throw error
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
