import { existsSync, renameSync } from 'node:fs'
import { retryWhileBusySync } from '../../shared/busy-file'

const move = (from: string, to: string) => retryWhileBusySync(() => renameSync(from, to))

/**
 * Puts a finished folder in its place. What stood there is then in `backup`; when the swap fails
 * it comes back.
 */
export function swapFolder(finished: string, target: string, backup: string): void {
  const replaces = existsSync(target)
  // Without a pause between them: no search may find the place empty.
  if (replaces) move(target, backup)
  try {
    move(finished, target)
  } catch (error) {
    try {
      if (replaces) move(backup, target)
    } catch {
      // The first failure says more.
    }
    throw error
  }
}
