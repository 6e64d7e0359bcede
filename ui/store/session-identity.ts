import type { AppStore } from './store'

/** A session goes by its file; until it has one, by the runtime that will write it. */
export interface SessionIdentity {
  runtimeId: string | null
  file: string | null
}

export function shownSession({
  activeSessionRuntimeId: runtimeId,
  sessionRuntimes,
  sessionState,
}: AppStore): SessionIdentity {
  const runtime = runtimeId ? sessionRuntimes[runtimeId] : undefined
  return { runtimeId, file: runtime?.sessionPath ?? sessionState?.sessionFile ?? null }
}

export function isSameSession(a: SessionIdentity, b: SessionIdentity): boolean {
  return a.file && b.file ? a.file === b.file : a.runtimeId === b.runtimeId
}
