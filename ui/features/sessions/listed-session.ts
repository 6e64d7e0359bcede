import { pathsEqual } from '../../../shared/paths'
import type { SessionListEntry } from '../../../shared/types/sessions'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { resolveRunSessionId } from '../../model/sessions/session-id'
import { useAppStore } from '../../store'
import { isOffered } from '../../store/views/offered'

/** The open tab of a listed session, if it has one. */
export const useRuntimeOf = ({ path }: SessionListEntry): SessionRuntimeInfo | undefined =>
  useAppStore((state) =>
    Object.values(state.sessionRuntimes).find(
      ({ sessionPath }) => sessionPath && pathsEqual(sessionPath, path),
    ),
  )

/** Opens the session's workflow runs, where the page can show them. */
export function showRunsOf({
  vellSessionId,
  sessionId,
}: SessionListEntry): (() => void) | undefined {
  if (!isOffered('workflow-runs')) return undefined
  const runsOf = resolveRunSessionId(vellSessionId, sessionId) ?? sessionId
  return () => useAppStore.getState().openWorkflowRunsForSession(runsOf)
}
