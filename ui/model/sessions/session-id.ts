/** Tags, archive marks and lists know a session by its file's name without the extension. */
export function sessionIdOfFile(sessionFile: string): string {
  const name = sessionFile.slice(
    Math.max(sessionFile.lastIndexOf('/'), sessionFile.lastIndexOf('\\')) + 1,
  )
  return name.replace(/\.jsonl$/, '')
}

/** The id under which workflow runs name a stored session; null when the list's own id serves. */
export function resolveRunSessionId(
  vellSessionId: string | null | undefined,
  sessionId: string,
): string | null {
  return vellSessionId || /^[^_]+_(.+)$/s.exec(sessionId)?.[1] || null
}
