import { useAppStore } from '../../../store'
import { shownTeamAction } from '../../../store/agent/team-actions'
import { ClosableNotice } from './closable-notice'

/** Why the session's team did not start or end, also for who looked elsewhere by then. */
export function TeamError() {
  const runtimeId = useAppStore((state) => state.activeSessionRuntimeId)
  const { error } = useAppStore(shownTeamAction)
  const { forgetTeamError } = useAppStore.getState()
  if (!runtimeId || !error) return null
  return <ClosableNotice tone="error" text={error} onClose={() => forgetTeamError(runtimeId)} />
}
