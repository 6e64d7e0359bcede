import { resolve } from 'node:path'
import { isPathWithin } from '../../base/confinement'
import { getGuiDataPath } from '../../base/data-dir'
import { resolveRealPath } from '../../base/real-path'

const MANAGED_WORKTREES_DIR = 'worktrees'

export const managedWorktreesDir = (): string => getGuiDataPath(MANAGED_WORKTREES_DIR)

/** Git reports worktrees with links resolved, a saved workspace as it was made: compare these. */
export function physicalPath(path: string): string {
  return resolveRealPath(path) ?? resolve(path)
}

export function isManagedWorktreePath(path: string): boolean {
  const root = resolveRealPath(managedWorktreesDir())
  const real = resolveRealPath(path)
  return root !== null && real !== null && isPathWithin(real, root)
}
