import { lstatSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { isPathWithin } from '../base/confinement'
import { getGuiDataPath } from '../base/data-dir'

const MANAGED_WORKTREES_DIR = 'worktrees'

export const managedWorktreesDir = (): string => getGuiDataPath(MANAGED_WORKTREES_DIR)

const isMissing = (error: unknown): boolean => {
  const { code } = error as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/** Where a path leads with its links resolved, also when its last parts don't exist yet. */
function resolveRealPath(path: string): string | null {
  const missing: string[] = []
  for (let current = resolve(path); ; current = dirname(current)) {
    try {
      return join(realpathSync(current), ...missing)
    } catch (error) {
      if (!isMissing(error) || isLink(current) || dirname(current) === current) return null
      missing.unshift(basename(current))
    }
  }
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    return false
  }
}

/** Git reports worktrees with links resolved, a saved workspace as it was made: compare these. */
export function physicalPath(path: string): string {
  return resolveRealPath(path) ?? resolve(path)
}

export function isManagedWorktreePath(path: string): boolean {
  const root = resolveRealPath(managedWorktreesDir())
  const real = resolveRealPath(path)
  return root !== null && real !== null && isPathWithin(real, root)
}
