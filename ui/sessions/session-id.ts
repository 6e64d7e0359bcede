/** Tags, archive marks and lists know a session by its file's name without the extension. */
export function sessionIdOfFile(sessionFile: string): string {
  const name = sessionFile.slice(
    Math.max(sessionFile.lastIndexOf('/'), sessionFile.lastIndexOf('\\')) + 1,
  )
  return name.replace(/\.jsonl$/, '')
}
