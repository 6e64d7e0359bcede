import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { leaveChat } from '../shown/leave-chat'
import { arriveAtSession } from '../shown/navigation'
import { agentOfNewRuntime } from '../shown/runtime-state'
import type { AppStore, SetStore } from '../store'

/** Empties the chat for a session that main has just begun. */
export function showNewSession(
  set: SetStore,
  runtime: SessionRuntimeInfo,
  state: Pick<AppStore, 'sessionLoading'> & Partial<AppStore>,
): void {
  arriveAtSession()
  leaveChat(set, { currentView: 'chat', ...state, ...agentOfNewRuntime(runtime) })
}
