/*
 * Picks the recent sessions to list, either for one project or grouped by project. Both ways sort
 * by last change before cutting to the limit, so what falls away is the oldest. The caller's array
 * is left unchanged.
 */
import { baseName, pathGroupKey, pathsEqual } from '../../../shared/paths'
import type { SessionListEntry } from '../../../shared/types/sessions'

const MAX_RECENT_GROUPS = 12
const MAX_SESSIONS_PER_GROUP = 12
const UNKNOWN_PROJECT = 'unknown'

/** One project in the list of recent sessions. */
export interface RecentSessionGroup {
  /**
   * The path in its normalized form, used for matching only. projectPath is the one to display.
   */
  key: string
  projectPath: string
  projectName: string
  /** Newest first. */
  sessions: SessionListEntry[]
  latest: SessionListEntry
}

const byLastChange = (a: SessionListEntry, b: SessionListEntry) => b.lastModified - a.lastModified
/**
 * Sessions without a path all end up together in one group named 'unknown'.
 */
const displayPath = ({ projectPath }: SessionListEntry) => projectPath || UNKNOWN_PROJECT

export const sessionGroupKey = (entry: SessionListEntry): string => pathGroupKey(displayPath(entry))

export function recentInProject(entries: SessionListEntry[], path: string): SessionListEntry[] {
  return entries
    .filter(({ projectPath }) => pathsEqual(projectPath, path))
    .sort(byLastChange)
    .slice(0, MAX_SESSIONS_PER_GROUP)
}

export function groupRecentSessions(entries: SessionListEntry[]): RecentSessionGroup[] {
  const groups = new Map<string, SessionListEntry[]>()
  for (const entry of entries) {
    const key = sessionGroupKey(entry)
    const group = groups.get(key)
    if (group) group.push(entry)
    else groups.set(key, [entry])
  }
  return [...groups]
    .map(([key, group]) => {
      // The spelling comes from the first entry in input order, not from the newest. A group is
      // created with one entry, so index 0 exists here and after sorting.
      const projectPath = displayPath(group[0]!)
      const sessions = group.toSorted(byLastChange)
      const latest = sessions[0]!
      return {
        key,
        projectPath,
        projectName: latest.projectName.trim() || baseName(projectPath),
        sessions: sessions.slice(0, MAX_SESSIONS_PER_GROUP),
        latest,
      }
    })
    .sort((a, b) => byLastChange(a.latest, b.latest))
    .slice(0, MAX_RECENT_GROUPS)
}
