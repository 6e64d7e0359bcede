/*
 * Sorts sessions into groups by project folder and narrows those groups to a query. groupSessions
 * decides which sessions count at all and puts the groups in order; findSessions then filters its
 * result and keeps that order.
 */
import { pathsEqual } from '../../../shared/paths'
import { foldText } from '../../../shared/text/fold-text'
import type { ArchivedSessionMap, SessionListEntry } from '../../../shared/types/sessions'

const UNKNOWN_PROJECT = 'unknown'

/** The sessions of one project folder, newest first. */
export interface SessionGroup {
  key: string
  sessions: SessionListEntry[]
}

interface Selection {
  /** Whose sessions are left out; null leaves out none. */
  hidden: ArchivedSessionMap | null
  /** Lists the sessions of one folder only; null of none. */
  onlyIn?: string | null
}

export function groupSessions(
  sessions: SessionListEntry[],
  { hidden, onlyIn }: Selection,
): SessionGroup[] {
  const groups = new Map<string, SessionListEntry[]>()
  for (const session of sessions) {
    if (hidden && session.sessionId in hidden) continue
    // Null and undefined differ here: null skips every session, while undefined puts no limit on
    // the folder.
    if (onlyIn === null || (onlyIn && !pathsEqual(session.projectPath, onlyIn))) continue
    const key = session.projectPath || UNKNOWN_PROJECT
    // Sessions are appended in the order given, so the order inside a group is that of the input.
    groups.set(key, [...(groups.get(key) ?? []), session])
  }
  // A group ranks by its newest session: one with times 10 and 40 comes before one with 30. Groups
  // made above hold at least one session, so the maximum is a real time.
  const latest = (group: SessionGroup) =>
    Math.max(...group.sessions.map(({ lastModified }) => lastModified))
  return [...groups]
    .map(([key, grouped]) => ({ key, sessions: grouped }))
    .sort((a, b) => latest(b) - latest(a))
}

export function findSessions(groups: SessionGroup[], query: string): SessionGroup[] {
  if (!query.trim()) return groups
  const wanted = foldText(query)
  const matches = ({ name, sessionId, projectName, projectPath }: SessionListEntry) =>
    [name ?? '', sessionId, projectName, projectPath].some((text) =>
      foldText(text).includes(wanted),
    )
  return groups
    .map((group) => ({ ...group, sessions: group.sessions.filter(matches) }))
    .filter(({ sessions }) => sessions.length > 0)
}
