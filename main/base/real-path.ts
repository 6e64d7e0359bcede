import { lstatSync, realpathSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { askOnce } from './ask-once'
import { isMissing } from './exists'
import { canEnter } from './silent-drive'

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

const askRealPath = askOnce((path) => realpath(path).catch(() => path))

/** With links resolved, without holding up anybody; what leads nowhere stays as it is. */
export async function resolvedPath(path: string): Promise<string> {
  const plain = resolve(path)
  if ((await canEnter(plain)) === undefined) return plain
  return (await askRealPath(plain).inTime()) ?? plain
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    return false
  }
}
