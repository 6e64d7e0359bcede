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
  /** Why it waits until the user begins a turn; null when it goes out by itself. */
  heldAfter: 'stop' | 'failure' | null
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

/** Other sessions' prompts stay as they are. */
function withShownChanged(
  state: AppStore,
  change: (prompt: QueuedPrompt) => QueuedPrompt,
): SendQueues {
  const workspaceId = shownWorkspaceId(state)
  const queue = state.sendQueues[workspaceId] ?? []
  const next = queue.map((prompt) => (isForShownSession(state, prompt) ? change(prompt) : prompt))
  const isSame = next.every((prompt, place) => prompt === queue[place])
  return isSame ? state.sendQueues : { ...state.sendQueues, [workspaceId]: next }
}

/** Once a turn runs, all that is queued for its session waits for its end, whenever it was written. */
export function withTurnAwaited(state: AppStore): SendQueues {
  const arrived = { session: shownSession(state), awaitsSession: false }
  return withShownChanged(state, (prompt) => ({ ...prompt, ...arrived }))
}

type Hold = QueuedPrompt['heldAfter']

function changeHold(set: SetStore, get: GetStore, next: (hold: Hold) => Hold): void {
  const change = (prompt: QueuedPrompt) => {
    const heldAfter = next(prompt.heldAfter)
    return heldAfter === prompt.heldAfter ? prompt : { ...prompt, heldAfter }
  }
  set({ sendQueues: withShownChanged(get(), change) })
}

/** A turn is stopped or lost. What is queued from here on isn't held. */
export const holdSendQueue = (set: SetStore, get: GetStore): void =>
  changeHold(set, get, () => 'stop')

/** The user begins a turn. */
export const releaseSendQueue = (set: SetStore, get: GetStore): void =>
  changeHold(set, get, () => null)

/** What may go to the shown session without the user's doing, oldest first. */
export const duePrompts = (state: AppStore): QueuedPrompt[] =>
  state.sendQueues[shownWorkspaceId(state)]?.filter(
    (prompt) => prompt.heldAfter === null && isForShownSession(state, prompt),
  ) ?? []

/** At the end of a turn: the next prompt goes out, unless something went wrong. */
export function settleSendQueue(set: SetStore, get: GetStore, failed: boolean): void {
  if (failed) {
    changeHold(set, get, (hold) => hold ?? 'failure')
    return
  }
  const [next] = duePrompts(get())
  if (next) void get().sendQueuedPromptNow(shownWorkspaceId(get()), next.id)
}

/** The agent tries a failed turn again, or has done so. What a stop holds still waits. */
export function resumeSendQueue(set: SetStore, get: GetStore): void {
  changeHold(set, get, (hold) => (hold === 'failure' ? null : hold))
  if (!get().isStreaming) settleSendQueue(set, get, false)
}
