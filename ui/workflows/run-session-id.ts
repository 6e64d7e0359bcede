/** The id under which workflow runs name a stored session; null when the list's own id serves. */
export function resolveRunSessionId(
  vellSessionId: string | null | undefined,
  sessionId: string,
): string | null {
  return vellSessionId || /^[^_]+_(.+)$/s.exec(sessionId)?.[1] || null
}
