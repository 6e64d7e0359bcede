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

/** The chat waits for its session: for the workspace, the agent or the history. */
export const isSessionOnItsWay = (state: AppStore): boolean =>
  state.awaitedWorkspaceId !== null || state.vellStatus === 'starting' || state.sessionLoading

/** What was written before there was any session is for the first that comes. */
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
 * Prompts go with the conversation of their tab: it gets its file late, another one when the agent
 * starts anew before anything was written, and another one when it goes on as a fork.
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

export function withHeld(held: string[], workspaceId: string): string[] {
  return held.includes(workspaceId) ? held : [...held, workspaceId]
}

export function withoutHeld(held: string[], workspaceId: string): string[] {
  return held.includes(workspaceId) ? held.filter((id) => id !== workspaceId) : held
}

/** Whose queue a failed turn holds, and no one else. */
let heldForFailure: { workspaceId: string; runtimeId: string | null } | null = null

export function holdSendQueue(set: SetStore, get: GetStore): void {
  const workspaceId = shownWorkspaceId(get())
  heldForFailure = null
  set(({ sendQueues, heldSendQueues }) => ({
    sendQueues: withoutAwaiting(sendQueues, workspaceId),
    heldSendQueues: withHeld(heldSendQueues, workspaceId),
  }))
}

/** What is held no longer goes out by itself once a session has loaded. */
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

/** The agent has mended a failed turn by itself: its queue goes on, unless the user has stopped it. */
export function resumeSendQueue(set: SetStore, get: GetStore): void {
  const state = get()
  const isOurs =
    heldForFailure?.workspaceId === shownWorkspaceId(state) &&
    heldForFailure.runtimeId === state.activeSessionRuntimeId
  if (!isOurs) return
  releaseSendQueue(set, get)
  if (!state.isStreaming) settleSendQueue(set, get, false)
}
