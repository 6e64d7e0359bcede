import type { GetStore } from '../store'

// Main forwards the events of one runtime at a time and doesn't tag them with its id. The state
// here lets the page drop late replies and events of a session that the user has left.

let generation = 0

/** Counts the changes of the shown session or workspace. */
export const viewGeneration = (): number => generation

/** Starts a session switch. The returned check is true until the next switch starts. */
export function beginNavigation(): () => boolean {
  const mine = ++generation
  return () => mine === generation
}

let request: { path: string; generation: number } | null = null

export interface SessionRequest {
  /** True until another session is requested or another switch starts. */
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
  // After two quick switches, events still come from the runtime that was left first.
  left ??= { runtimeId }
}

export function arriveAtSession(): void {
  left = null
}

export const isBetweenSessions = (): boolean => left !== null

export const isLeftRuntime = (runtimeId: string): boolean => left?.runtimeId === runtimeId

const moves = new Set<() => boolean>()

/**
 * Blocks prompts while main switches sessions, since they could reach either one. `isPending` can
 * lift the block before the request returns.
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

/**
 * Closing a tab returns only once its agent has exited, long after main has switched to the next.
 */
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
