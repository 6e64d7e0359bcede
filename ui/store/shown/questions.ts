import type { GetStore } from '../store'
import { isBetweenSessions, isMainMoving, requestedSession, viewGeneration } from './navigation'

// Guards against stale results: checks to make after an await, or before sending to the agent.

/**
 * Returns a check that the same session is still shown. Use it for replies about the session:
 * history, state, a prompt's outcome. A session that got its runtime meanwhile counts as the same.
 */
export function whileShown(get: GetStore): () => boolean {
  const isSameView = whileInView(get)
  const { activeSessionRuntimeId: runtimeId } = get()
  return () => isSameView() && (runtimeId === null || get().activeSessionRuntimeId === runtimeId)
}

/**
 * Returns a check that the user has chosen no other workspace or session. Use it before continuing
 * an action of theirs. A fork, or the next tab after a close, doesn't count as leaving.
 */
export function whileUserStays(get: GetStore): () => boolean {
  const isSameView = whileInView(get)
  return () => isSameView() && requestedSession() === null
}

/** False during a session switch, when a prompt could reach the wrong session. */
export const canPromptGoOut = (): boolean =>
  !isMainMoving() && !(isBetweenSessions() && requestedSession() !== null)

function whileInView(get: GetStore): () => boolean {
  const generation = viewGeneration()
  const workspaceId = get().activeWorkspace?.id
  return () => generation === viewGeneration() && get().activeWorkspace?.id === workspaceId
}
