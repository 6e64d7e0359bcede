import type { ComposerAttachment } from '../../../shared/types/files'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { isSameSession, type SessionIdentity, shownSession } from '../shown/identity'
import type { AppStore, GetStore, SetStore } from '../store'
import { shownWorkspaceId } from './composer'

export interface QueuedPrompt {
  id: string
  text: string
  attachments: ComposerAttachment[]
  /** The only session it is sent to. */
  session: SessionIdentity
  /** Written before that session was ready. */
  awaitsSession: boolean
}

/** By workspace id ("" without a workspace); a workspace without any is absent. */
export type SendQueues = Record<string, QueuedPrompt[]>

/**
 * True while the workspace is being opened, the agent starts or the history loads. A session whose
 * turn already runs is there.
 */
export const isSessionOnItsWay = (state: AppStore): boolean =>
  state.awaitedWorkspaceId !== null ||
  (!state.isStreaming && (state.vellStatus === 'starting' || state.sessionLoading))

/** A prompt queued before any session existed goes to the first session that opens. */
export const isForAnySession = ({ session }: QueuedPrompt): boolean =>
  session.runtimeId === null && session.file === null

export const isForShownSession = (state: AppStore, prompt: QueuedPrompt): boolean =>
  isForAnySession(prompt) || isSameSession(prompt.session, shownSession(state))

export const isForRuntime = (
  { session }: QueuedPrompt,
  { runtimeId, sessionPath }: SessionRuntimeInfo,
): boolean => isSameSession(session, { runtimeId, file: sessionPath })

export function withQueued(
  queues: SendQueues,
  workspaceId: string,
  prompt: QueuedPrompt,
  place = Number.POSITIVE_INFINITY,
): SendQueues {
  const queue = queues[workspaceId] ?? []
  return {
    ...queues,
    [workspaceId]: [...queue.slice(0, place), prompt, ...queue.slice(place)],
  }
}

export function withoutQueued(
  queues: SendQueues,
  workspaceId: string,
  promptId: string,
): SendQueues {
  const queue = queues[workspaceId] ?? []
  const rest = queue.filter(({ id }) => id !== promptId)
  if (rest.length === queue.length) return queues
  return rest.length > 0
    ? { ...queues, [workspaceId]: rest }
    : withoutWorkspaceQueue(queues, workspaceId)
}

export function withoutWorkspaceQueue(queues: SendQueues, workspaceId: string): SendQueues {
  if (!(workspaceId in queues)) return queues
  const { [workspaceId]: _dropped, ...rest } = queues
  return rest
}

/**
 * Points queued prompts at their tab's new session file. A tab gets its file late, and a different
 * one after a fork or when the agent restarts before anything was written.
 */
export function withSessionFile(
  queues: SendQueues,
  { workspaceId, runtimeId, sessionPath }: SessionRuntimeInfo,
): SendQueues {
  const isLeftBehind = ({ session }: QueuedPrompt) =>
    session.runtimeId === runtimeId && session.file !== sessionPath
  const queue = queues[workspaceId]
  if (!sessionPath || !queue?.some(isLeftBehind)) return queues
  return {
    ...queues,
    [workspaceId]: queue.map((prompt) =>
      isLeftBehind(prompt) ? { ...prompt, session: { runtimeId, file: sessionPath } } : prompt,
    ),
  }
}

/** Once a turn runs, all that is queued for its session waits for its end, whenever it was written. */
export function withTurnAwaited(state: AppStore): SendQueues {
  const workspaceId = shownWorkspaceId(state)
  const queue = state.sendQueues[workspaceId]
  if (!queue) return state.sendQueues
  const arrived = { session: shownSession(state), awaitsSession: false }
  return {
    ...state.sendQueues,
    [workspaceId]: queue.map((prompt) =>
      isForShownSession(state, prompt) ? { ...prompt, ...arrived } : prompt,
    ),
  }
}

export function withHeld(held: string[], workspaceId: string): string[] {
  return held.includes(workspaceId) ? held : [...held, workspaceId]
}

export function withoutHeld(held: string[], workspaceId: string): string[] {
  return held.includes(workspaceId) ? held.filter((id) => id !== workspaceId) : held
}

/** Set when a failed turn, and not the user, paused the queue: a successful retry may resume it. */
let heldForFailure: { workspaceId: string; runtimeId: string | null } | null = null

export function holdSendQueue(set: SetStore, get: GetStore): void {
  const workspaceId = shownWorkspaceId(get())
  heldForFailure = null
  set(({ sendQueues, heldSendQueues }) => ({
    sendQueues: withoutAwaiting(sendQueues, workspaceId),
    heldSendQueues: withHeld(heldSendQueues, workspaceId),
  }))
}

/** Clears `awaitsSession`, so that a paused queue is not sent when its session finishes loading. */
export function withoutAwaiting(queues: SendQueues, workspaceId: string): SendQueues {
  const queue = queues[workspaceId]
  if (!queue?.some(({ awaitsSession }) => awaitsSession)) return queues
  return { ...queues, [workspaceId]: queue.map((prompt) => ({ ...prompt, awaitsSession: false })) }
}

export function releaseSendQueue(set: SetStore, get: GetStore): void {
  const workspaceId = shownWorkspaceId(get())
  heldForFailure = null
  set(({ heldSendQueues }) => ({ heldSendQueues: withoutHeld(heldSendQueues, workspaceId) }))
}

/** At the end of a turn: the next prompt goes out, unless something went wrong. */
export function settleSendQueue(set: SetStore, get: GetStore, failed: boolean): void {
  const state = get()
  const workspaceId = shownWorkspaceId(state)
  if (failed) {
    const isHeld = state.heldSendQueues.includes(workspaceId)
    const isOurs = !isHeld || heldForFailure?.workspaceId === workspaceId
    holdSendQueue(set, get)
    if (isOurs) heldForFailure = { workspaceId, runtimeId: state.activeSessionRuntimeId }
    return
  }
  if (state.heldSendQueues.includes(workspaceId)) return
  const next = state.sendQueues[workspaceId]?.find((prompt) => isForShownSession(state, prompt))
  if (next) void get().sendQueuedPromptNow(workspaceId, next.id)
}

/** Resumes the queue after the agent retried a failed turn, unless the user has paused it. */
export function resumeSendQueue(set: SetStore, get: GetStore): void {
  const state = get()
  const isOurs =
    heldForFailure?.workspaceId === shownWorkspaceId(state) &&
    heldForFailure.runtimeId === state.activeSessionRuntimeId
  if (!isOurs) return
  releaseSendQueue(set, get)
  if (!state.isStreaming) settleSendQueue(set, get, false)
}
