import type { AppStore } from '../store'

/** A session is identified by its file or, until it has one, by its runtime. */
export interface SessionIdentity {
  runtimeId: string | null
  file: string | null
}

export function shownSession({
  activeSessionRuntimeId: runtimeId,
  sessionRuntimes,
  sessionState,
  awaitedSessionFile,
}: AppStore): SessionIdentity {
  const runtime = runtimeId ? sessionRuntimes[runtimeId] : undefined
  return {
    runtimeId,
    file: runtime?.sessionPath ?? sessionState?.sessionFile ?? awaitedSessionFile,
  }
}

export function isSameSession(a: SessionIdentity, b: SessionIdentity): boolean {
  if (a.file && b.file) return a.file === b.file
  return a.runtimeId === b.runtimeId && (a.runtimeId !== null || a.file === b.file)
}
