import { pathsEqual } from '../../../shared/paths'
import type { SessionListEntry } from '../../../shared/types/sessions'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { resolveRunSessionId } from '../../model/sessions/session-id'
import { useAppStore } from '../../store'

/** The open tab of a listed session, if it has one. */
export const useRuntimeOf = ({ path }: SessionListEntry): SessionRuntimeInfo | undefined =>
  useAppStore((state) =>
    Object.values(state.sessionRuntimes).find(
      ({ sessionPath }) => sessionPath && pathsEqual(sessionPath, path),
    ),
  )

/** Opens the session's workflow runs. */
export function showRunsOf({ vellSessionId, sessionId }: SessionListEntry): () => void {
  const runsOf = resolveRunSessionId(vellSessionId, sessionId) ?? sessionId
  return () => useAppStore.getState().openWorkflowRunsForSession(runsOf)
}
