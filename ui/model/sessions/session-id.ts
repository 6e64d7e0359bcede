import { baseName } from '../../../shared/paths'

/** Tags, archive marks and lists know a session by its file's name without the extension. */
export const sessionIdOfFile = (sessionFile: string): string =>
  baseName(sessionFile).replace(/\.jsonl$/, '')

/** The id under which workflow runs name a stored session; null when the list's own id serves. */
export function resolveRunSessionId(
  vellSessionId: string | null | undefined,
  sessionId: string,
): string | null {
  return vellSessionId || /^[^_]+_(.+)$/s.exec(sessionId)?.[1] || null
}
