/*
 * Links an entry of the session list to what the store knows about it: its running tab, matched by
 * path, and its workflow runs.
 */
import { pathsEqual } from '../../../shared/paths'
import type { SessionListEntry } from '../../../shared/types/sessions'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { resolveRunSessionId } from '../../model/sessions/session-id'
import { useAppStore } from '../../store'
import type { AppStore } from '../../store/store'

/** The open tab of a listed session, if it has one. */
export const runtimeOf =
  ({ path }: SessionListEntry) =>
  ({ sessionRuntimes }: AppStore): SessionRuntimeInfo | undefined =>
    Object.values(sessionRuntimes).find(
      ({ sessionPath }) => sessionPath && pathsEqual(sessionPath, path),
    )

export const useRuntimeOf = (entry: SessionListEntry) => useAppStore(runtimeOf(entry))

/** Opens the session's workflow runs. */
export function showRunsOf({ vellSessionId, sessionId }: SessionListEntry): () => void {
  const runsOf = resolveRunSessionId(vellSessionId, sessionId) ?? sessionId
  return () => useAppStore.getState().openWorkflowRunsForSession(runsOf)
}
