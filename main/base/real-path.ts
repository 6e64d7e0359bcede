import { lstatSync, realpathSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'

const isMissing = (error: unknown): boolean => {
  const { code } = error as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/**
 * Where a path leads with its links resolved, also when its last parts don't exist yet. Null for a
 * link into nothing.
 */
export function resolveRealPath(path: string): string | null {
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

/** The same without holding up anybody; what leads nowhere stays as it is. */
export const resolvedPath = (path: string): Promise<string> =>
  realpath(path).catch(() => resolve(path))

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    return false
  }
}
