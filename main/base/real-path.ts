import { lstatSync, realpathSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { isMissing } from './exists'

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

/** A drive that is asleep or out of reach may never answer, and each question keeps a thread. */
const PATIENCE_MS = 1000
const asked = new Map<string, Promise<string>>()

/** With links resolved, without holding up anybody; what leads nowhere stays as it is. */
export function resolvedPath(path: string): Promise<string> {
  const plain = resolve(path)
  const answer =
    asked.get(plain) ??
    realpath(plain)
      .catch(() => plain)
      .finally(() => asked.delete(plain))
  asked.set(plain, answer)
  return Promise.race([answer, sleep(PATIENCE_MS, plain, { ref: false })])
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    return false
  }
}
