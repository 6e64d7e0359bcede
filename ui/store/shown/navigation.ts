import type { GetStore } from '../store'

// Main shows one session runtime at a time and doesn't mark its agent's events with it. What is
// kept here tells late answers and stray events of a session that was left from those of the shown.

let generation = 0

/** Counts the changes of the shown session or workspace. */
export const sessionLoadGeneration = (): number => generation

/** Starts a change of session; the check holds until the next one starts. */
export function beginNavigation(): () => boolean {
  const mine = ++generation
  return () => mine === generation
}

/** Holds while the chat shows what it shows now: no other session, runtime or workspace. */
export function whileShown(get: GetStore): () => boolean {
  const isSameView = whileInWorkspace(get)
  const { activeSessionRuntimeId } = get()
  return () => isSameView() && get().activeSessionRuntimeId === activeSessionRuntimeId
}

/** The same, but the session may still get its runtime. */
export function whileInWorkspace(get: GetStore): () => boolean {
  const mine = generation
  const workspaceId = get().activeWorkspace?.id
  return () => mine === generation && get().activeWorkspace?.id === workspaceId
}

interface SessionRequest {
  path: string
  isWanted: () => boolean
}

let request: SessionRequest | null = null

export function noteRequest(latest: SessionRequest | null): void {
  request = latest
}

/** The file of the session that the user has asked for and the chat doesn't show yet. */
export const requestedSession = (): string | null => (request?.isWanted() ? request.path : null)

/** Holds until the user goes to another session or workspace, also while that is still on its way. */
export function whileUserStays(get: GetStore): () => boolean {
  const isSameView = whileInWorkspace(get)
  return () => isSameView() && requestedSession() === null
}

let left: { runtimeId: string | null } | null = null

/** From here until the next arrival, the agent's events belong to the session that was left. */
export function leaveSession(runtimeId: string | null): void {
  // A second leave before any arrival still leaves the same runtime.
  left ??= { runtimeId }
}

export function arriveAtSession(): void {
  left = null
}

export const isBetweenSessions = (): boolean => left !== null

export const isLeftRuntime = (runtimeId: string): boolean => left?.runtimeId === runtimeId

const moves = new Set<() => boolean>()

/**
 * While main is asked to show another session, a prompt could reach either one. `isPending` ends
 * that before the answer comes.
 */
export async function whileMainMoves<Answer>(
  move: Promise<Answer>,
  isPending = () => true,
): Promise<Answer> {
  moves.add(isPending)
  try {
    return await move
  } finally {
    moves.delete(isPending)
  }
}

/** No prompt can go out now: another session is about to be shown. */
export const isSessionChanging = (): boolean =>
  [...moves].some((isPending) => isPending()) ||
  (isBetweenSessions() && requestedSession() !== null)

/** Main shows the next session long before it answers, which it does when the agent has ended. */
export function whileShownCloses<Answer>(get: GetStore, close: Promise<Answer>): Promise<Answer> {
  const isStaying = whileUserStays(get)
  const closing = get().activeSessionRuntimeId
  return whileMainMoves(close, () => {
    const shown = get().activeSessionRuntimeId
    return isStaying() && (shown === null || shown === closing)
  })
}
