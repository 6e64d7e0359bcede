import type { GetStore } from '../store'

// Main shows one session runtime at a time and doesn't mark its agent's events with it. What is
// kept here tells late answers and stray events of a session that was left from those of the shown.

let generation = 0

/** Counts the changes of the shown session or workspace. */
export const viewGeneration = (): number => generation

/** Starts a change of session; the check holds until the next one starts. */
export function beginNavigation(): () => boolean {
  const mine = ++generation
  return () => mine === generation
}

let request: { path: string; generation: number } | null = null

export interface SessionRequest {
  /** Until the next request, and until any other change of session begins. */
  isWanted: () => boolean
  /** Starts the change of session that was asked for. */
  begin: () => void
  end: () => void
}

export function requestSession(path: string): SessionRequest {
  const mine = { path, generation }
  request = mine
  return {
    isWanted: () => request === mine && mine.generation === generation,
    begin: () => {
      mine.generation = ++generation
    },
    end: () => {
      if (request === mine) request = null
    },
  }
}

/** The file of the session that the user has asked for and the chat doesn't show yet. */
export const requestedSession = (): string | null =>
  request?.generation === generation ? request.path : null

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

export const isMainMoving = (): boolean => [...moves].some((isPending) => isPending())

/** Main shows the next session long before it answers, which it does when the agent has ended. */
export function whileShownCloses<Answer>(
  get: GetStore,
  isStaying: () => boolean,
  close: Promise<Answer>,
): Promise<Answer> {
  const closing = get().activeSessionRuntimeId
  return whileMainMoves(close, () => {
    const shown = get().activeSessionRuntimeId
    return isStaying() && (shown === null || shown === closing)
  })
}
