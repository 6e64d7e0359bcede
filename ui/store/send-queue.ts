import type { ComposerAttachment } from '../../shared/types/files'
import type { SessionRuntimeInfo } from '../../shared/types/workspace'
import { composePrompt } from '../composer/compose-prompt'
import { composerWorkspaceId, deliverPrompt } from './deliver-prompt'
import { generateId } from './ids'
import { isSameSession, type SessionIdentity, shownSession } from './session-identity'
import type { AppStore, GetStore, SetStore, Slice } from './store'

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

export interface SendQueueSlice {
  /** Prompts that wait for the running turn to end, oldest first. */
  sendQueues: SendQueues
  /** Workspaces whose queue waits for the user's next prompt. */
  heldSendQueues: string[]
  queuePrompt: (workspaceId: string, text: string, attachments: ComposerAttachment[]) => void
  removeQueuedPrompt: (workspaceId: string, promptId: string) => void
  sendQueuedPromptNow: (workspaceId: string, promptId: string) => Promise<void>
}

export const createSendQueueSlice: Slice<SendQueueSlice> = (set, get) => ({
  sendQueues: {},
  heldSendQueues: [],
  queuePrompt: (workspaceId, text, attachments) => {
    const state = get()
    const prompt = {
      id: generateId(),
      text,
      attachments,
      session: shownSession(state),
      awaitsSession: isSessionOnItsWay(state),
    }
    set(({ sendQueues }) => ({ sendQueues: withQueued(sendQueues, workspaceId, prompt) }))
  },
  removeQueuedPrompt: (workspaceId, promptId) =>
    set(({ sendQueues }) => ({ sendQueues: withoutQueued(sendQueues, workspaceId, promptId) })),
  sendQueuedPromptNow: async (workspaceId, promptId) => {
    if (workspaceId !== composerWorkspaceId(get())) return
    const queue = get().sendQueues[workspaceId] ?? []
    const place = queue.findIndex(({ id }) => id === promptId)
    const prompt = queue[place]
    if (!prompt || !isForShownSession(get(), prompt)) return
    get().removeQueuedPrompt(workspaceId, promptId)
    if (await deliverPrompt(set, get, composePrompt(prompt.text, prompt.attachments))) return
    set(({ sendQueues, heldSendQueues }) => ({
      sendQueues: withoutAwaiting(withQueued(sendQueues, workspaceId, prompt, place), workspaceId),
      heldSendQueues: withHeld(heldSendQueues, workspaceId),
    }))
  },
})

/** The chat waits for its session: for the agent, the history or both. */
export const isSessionOnItsWay = ({ vellStatus, sessionLoading }: AppStore): boolean =>
  vellStatus === 'starting' || sessionLoading

/** Once the session is there: no turn has to end before the first prompt that waited for it. */
export async function startWithQueued(set: SetStore, get: GetStore): Promise<void> {
  // The prompt that an agent was started for goes first.
  if (get().vellStatus === 'running') await get().startVell()
  const state = get()
  if (isSessionOnItsWay(state) || state.isStreaming) return
  const workspaceId = composerWorkspaceId(state)
  const first = state.sendQueues[workspaceId]?.find(
    (prompt) => prompt.awaitsSession && isForShownSession(state, prompt),
  )
  if (!first) return
  if (state.vellStatus === 'error') holdSendQueue(set, get)
  else await get().sendQueuedPromptNow(workspaceId, first.id)
}

/** The session could not be opened: what was written for it goes back where it came from. */
export function returnQueuedFor(get: GetStore, file: string): void {
  const workspaceId = composerWorkspaceId(get())
  const queue = get().sendQueues[workspaceId] ?? []
  for (const { id, text, attachments, session, awaitsSession } of queue) {
    if (!awaitsSession || session.file !== file) continue
    get().removeQueuedPrompt(workspaceId, id)
    get().returnToComposer(workspaceId, { text, attachments })
  }
}

/** What was written before there was any session is for the first that comes. */
export function isForShownSession(state: AppStore, { session }: QueuedPrompt): boolean {
  const isForAny = session.runtimeId === null && session.file === null
  return isForAny || isSameSession(session, shownSession(state))
}

function withQueued(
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

function withoutQueued(queues: SendQueues, workspaceId: string, promptId: string): SendQueues {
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

/** Prompts queued before their session had a file learn which one it got. */
export function withSessionFile(
  queues: SendQueues,
  { workspaceId, runtimeId, sessionPath }: SessionRuntimeInfo,
): SendQueues {
  const awaitsFile = ({ session }: QueuedPrompt) =>
    session.runtimeId === runtimeId && session.file === null
  const queue = queues[workspaceId]
  if (!sessionPath || !queue?.some(awaitsFile)) return queues
  return {
    ...queues,
    [workspaceId]: queue.map((prompt) =>
      awaitsFile(prompt) ? { ...prompt, session: { runtimeId, file: sessionPath } } : prompt,
    ),
  }
}

function withHeld(held: string[], workspaceId: string): string[] {
  return held.includes(workspaceId) ? held : [...held, workspaceId]
}

export function withoutHeld(held: string[], workspaceId: string): string[] {
  return held.includes(workspaceId) ? held.filter((id) => id !== workspaceId) : held
}

export function holdSendQueue(set: SetStore, get: GetStore): void {
  const workspaceId = composerWorkspaceId(get())
  set(({ sendQueues, heldSendQueues }) => ({
    sendQueues: withoutAwaiting(sendQueues, workspaceId),
    heldSendQueues: withHeld(heldSendQueues, workspaceId),
  }))
}

/** What is held no longer goes out by itself once a session has loaded. */
function withoutAwaiting(queues: SendQueues, workspaceId: string): SendQueues {
  const queue = queues[workspaceId]
  if (!queue?.some(({ awaitsSession }) => awaitsSession)) return queues
  return { ...queues, [workspaceId]: queue.map((prompt) => ({ ...prompt, awaitsSession: false })) }
}

export function releaseSendQueue(set: SetStore, get: GetStore): void {
  const workspaceId = composerWorkspaceId(get())
  set(({ heldSendQueues }) => ({ heldSendQueues: withoutHeld(heldSendQueues, workspaceId) }))
}

/** At the end of a turn: the next prompt goes out, unless something went wrong. */
export function settleSendQueue(set: SetStore, get: GetStore, failed: boolean): void {
  if (failed) {
    holdSendQueue(set, get)
    return
  }
  const state = get()
  const workspaceId = composerWorkspaceId(state)
  if (state.heldSendQueues.includes(workspaceId)) return
  const next = state.sendQueues[workspaceId]?.find((prompt) => isForShownSession(state, prompt))
  if (next) void get().sendQueuedPromptNow(workspaceId, next.id)
}
