import type { GetStore } from '../store'
import { isBetweenSessions, isMainMoving, requestedSession, viewGeneration } from './navigation'

// What every view and action asks about the chat after a wait, or before it sends something there.

/**
 * Still this session? Ask it of answers that are about the session: its history, its state, what
 * became of a prompt. A session without a runtime may have got one with its agent by then.
 */
export function whileShown(get: GetStore): () => boolean {
  const isSameView = whileInView(get)
  const { activeSessionRuntimeId: runtimeId } = get()
  return () => isSameView() && (runtimeId === null || get().activeSessionRuntimeId === runtimeId)
}

/**
 * Still this workspace, and no other session chosen in it? Ask it before going on with what the user
 * began there. The session itself may have made way for a fork or, when it closes, for the next tab.
 */
export function whileUserStays(get: GetStore): () => boolean {
  const isSameView = whileInView(get)
  return () => isSameView() && requestedSession() === null
}

/** May a prompt go out? Not while another session is about to be shown, which it could reach. */
export const canPromptGoOut = (): boolean =>
  !isMainMoving() && !(isBetweenSessions() && requestedSession() !== null)

function whileInView(get: GetStore): () => boolean {
  const generation = viewGeneration()
  const workspaceId = get().activeWorkspace?.id
  return () => generation === viewGeneration() && get().activeWorkspace?.id === workspaceId
}
