import { realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { slashes } from './permission-paths'

/** The first letter, the folders that are named in full, and the rest with its wildcards. */
const PLACED = /^([~.])(?=\/)((?:\/+[^*/]+(?=\/|$))*)(.*)$/s

/** No system knows a longer path, but a repository's rule may hold one. */
const MAX_CHARS = 4096

function whereItLeads(path: string): string {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

/**
 * The full paths that a rule for "~/.ssh/*" or "./secrets/*" means, as patterns: by the name of its
 * folder, and by where links lead from there. None for a rule that begins otherwise.
 */
export function fullPatterns(pattern: string, projects: string[]): string[] {
  if (pattern.length > MAX_CHARS) return []
  const [, start, folder = '', rest = ''] = PLACED.exec(pattern) ?? []
  if (!start) return []
  return (start === '~' ? [homedir()] : projects).flatMap((base) => {
    const named = join(base, folder)
    return [named, join(whereItLeads(base), folder), whereItLeads(named)].map(
      (place) => slashes(place).replace(/\/$/, '') + rest,
    )
  })
}
