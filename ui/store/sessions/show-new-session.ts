import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import type { AppStore, GetStore, SetStore } from '../store'
import { arriveAtSession } from './navigation'
import { agentOfNewRuntime } from './runtime-state'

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
