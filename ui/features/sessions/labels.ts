/*
 * Works out the texts that stand for a session in lists: title, subtitle, preview and agent. They
 * are plain functions of the entry, with fallbacks for fields that are empty or missing.
 */
import { agentEngineLabel } from '../../../shared/agent/engine'
import { pathsEqual } from '../../../shared/paths'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { shownLine } from '../../controls/shown-line'

/**
 * Bound to the start only, so whatever follows the seconds in the id is ignored.
 */
const STARTED_AT = /^(\d{4}-\d{2}-\d{2})T(\d{2})-(\d{2})-(\d{2})/
const SHORT_ID_LENGTH = 12

export function getSessionTitle(
  name: string | null | undefined,
  sessionId: string,
  preview: string | null | undefined,
): string {
  // A name or preview of spaces alone trims to an empty string and falls through to the next
  // choice.
  const title = name?.trim() || preview?.trim()
  if (title) return shownLine(title)
  // Without a match the empty array leaves date undefined, which selects the shortened id. The id
  // 2024-01-31T09-05-07-123Z_x gives 2024-01-31 09:05:07.
  const [, date, hour, minute, second] = STARTED_AT.exec(sessionId) ?? []
  return date ? `${date} ${hour}:${minute}:${second}` : sessionId.slice(0, SHORT_ID_LENGTH)
}

export function findSessionPreview(
  sessions: Pick<SessionListEntry, 'path' | 'preview'>[],
  sessionFile: string | null | undefined,
): string | null {
  if (!sessionFile) return null
  // A session that is found but has no preview gives null, just like one that is not found.
  return sessions.find(({ path }) => pathsEqual(path, sessionFile))?.preview ?? null
}

export function getSessionRowLabels({
  name,
  sessionId,
  preview,
  projectName,
}: Pick<SessionListEntry, 'name' | 'sessionId' | 'preview' | 'projectName'>): {
  title: string
  subtitle: string | null
} {
  return {
    title: getSessionTitle(name, sessionId, preview),
    subtitle: projectName.trim() || null,
  }
}

type WithEngine = Partial<Pick<SessionListEntry, 'engine'>>

export const getSessionEngineLabel = ({ engine }: WithEngine): string | null =>
  agentEngineLabel(engine)

/** Lists name each session's agent only when they hold both. */
export function hasMixedSessionEngines(entries: WithEngine[]): boolean {
  // Missing agents are dropped before counting, so a list with one named agent and several unnamed
  // ones is not mixed.
  return new Set(entries.map(({ engine }) => engine).filter(Boolean)).size > 1
}
