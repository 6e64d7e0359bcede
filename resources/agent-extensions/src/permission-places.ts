import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as afterReading, setTimeout as sleep } from 'node:timers/promises'
import type { PermissionRule } from '../../../shared/types/permissions'
import { slashes } from './permission-paths'
import type { Subject } from './permission-subject'

/** The first letter, the folders that are named in full, and the rest with its wildcards. */
const PLACED = /^([~.])(?=\/)((?:\/+[^*/]+(?=\/|$))*)(.*)$/s

/** No system knows a longer path, but a repository's rule may hold one. */
const MAX_CHARS = 4096

/** A drive that is asleep or out of reach may never answer, and each question keeps a thread. */
const PATIENCE_MS = 1000
const asked = new Map<string, Promise<string>>()

async function outOfPatience(path: string): Promise<string> {
  await sleep(PATIENCE_MS, undefined, { ref: false })
  // After a pause of ours the answer may be there, and is yet to be read.
  return afterReading(path)
}

/** With links resolved; what leads nowhere, or doesn't answer, stays as it is. */
function whereItLeads(path: string): Promise<string> {
  const known = asked.get(path)
  if (known) return known
  const answer = realpath(path)
    .catch(() => path)
    .finally(() => asked.delete(path))
  const inTime = Promise.race([answer, outOfPatience(path)])
  asked.set(path, inTime)
  return inTime
}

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
