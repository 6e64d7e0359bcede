import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { askOnce } from '../../../main/base/ask-once'
import type { PermissionRule } from '../../../shared/types/permissions'
import { slashes } from './permission-paths'
import type { Subject } from './permission-subject'

/** The first letter, the folders that are named in full, and the rest with its wildcards. */
const PLACED = /^([~.])(?=\/)((?:\/+[^*/]+(?=\/|$))*)(.*)$/s

/** No system knows a longer path, but a repository's rule may hold one. */
const MAX_CHARS = 4096

const askTarget = askOnce((path) => realpath(path).catch(() => path))

/** With links resolved; what leads nowhere, or doesn't answer, stays as it is. */
const whereItLeads = async (path: string): Promise<string> =>
  (await askTarget(path).inTime()) ?? path

/** Folders by their names and by where these lead, without repeating what is the same. */
async function withTargets(folders: string[]): Promise<string[]> {
  return [...new Set([...folders, ...(await Promise.all(folders.map(whereItLeads)))])]
}

/**
 * The full paths that a rule against "~/.ssh/*" or "./secrets/*" means, as patterns in lower case:
 * by the name of its folder, and by where links lead from there. None for a rule that begins
 * otherwise.
 */
async function fullPatterns(
  { action, match = '' }: PermissionRule,
  bases: Record<string, string[]>,
): Promise<string[]> {
  if (action !== 'deny' || match.length > MAX_CHARS) return []
  const [, start, folder = '', rest = ''] = PLACED.exec(slashes(match)) ?? []
  if (!start) return []
  const places = await withTargets((bases[start] ?? []).map((base) => join(base, folder)))
  return places.map((place) => (slashes(place).replace(/\/$/, '') + rest).toLowerCase())
}

export interface PlacedRule extends PermissionRule {
  places?: string[]
}

/** The rules with the places that they mean, for a call that touches any path. */
export async function withPlaces(
  rules: PermissionRule[],
  subjects: Subject[],
): Promise<PlacedRule[]> {
  const projects = [...new Set(subjects.flatMap((subject) => subject.projects ?? []))]
  if (projects.length === 0) return rules
  const bases = { '~': await withTargets([homedir()]), '.': await withTargets(projects) }
  // The user's own stand first: a repository's thousand rules use up no time of theirs.
  return Promise.all(
    rules.map(async (rule) => ({ ...rule, places: await fullPatterns(rule, bases) })),
  )
}
