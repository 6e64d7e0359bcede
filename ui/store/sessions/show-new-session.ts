import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { arriveAtSession } from '../shown/navigation'
import { agentOfNewRuntime } from '../shown/runtime-state'
import type { AppStore, GetStore, SetStore } from '../store'

/** Empties the chat for a session that main has just begun. */
export function showNewSession(
  set: SetStore,
  get: GetStore,
  runtime: SessionRuntimeInfo,
  state: Partial<AppStore>,
): void {
  arriveAtSession()
  get().clearMessages()
  set({
    currentView: 'chat',
    sessionState: null,
    sessionStats: null,
    ...state,
    ...agentOfNewRuntime(runtime),
  })
}
