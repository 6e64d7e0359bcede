import type { ComposerAttachment } from '../../../shared/types/files'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { generateId } from '../../ids'
import { composePrompt } from '../../model/prompts/compose-prompt'
import { shownSession } from '../shown/identity'
import { requestedSession } from '../shown/navigation'
import { canPromptGoOut, whileShown } from '../shown/questions'
import type { GetStore, SetStore, Slice } from '../store'
import { joinDrafts, shownWorkspaceId } from './composer'
import { deliverPrompt } from './deliver'
import {
  duePrompts,
  holdSendQueue,
  isForAnySession,
  isForRuntime,
  isForShownSession,
  isSessionOnItsWay,
  type QueuedPrompt,
  type SendQueues,
  settleSendQueue,
  withoutQueued,
  withQueued,
} from './queued'
import { stopUnderWay } from './stops'

export interface SendQueueSlice {
  /** Prompts that wait for the running turn to end, oldest first. */
  sendQueues: SendQueues
  queuePrompt: (
    workspaceId: string,
    text: string,
    attachments: ComposerAttachment[],
    promptId?: string,
  ) => void
  removeQueuedPrompt: (workspaceId: string, promptId: string) => void
  sendQueuedPromptNow: (workspaceId: string, promptId: string) => Promise<void>
}

export const createSendQueueSlice: Slice<SendQueueSlice> = (set, get) => ({
  sendQueues: {},
  queuePrompt: (workspaceId, text, attachments, promptId = generateId()) => {
    const state = get()
    const isHere = workspaceId === shownWorkspaceId(state)
    const requested = isHere ? requestedSession() : null
    if (isHere && requested === null && state.awaitedWorkspaceId === null && !canPromptGoOut()) {
      // The running turn belongs to a session that is being replaced, so don't queue behind it.
      get().returnToComposer(workspaceId, { text, attachments })
      return
    }
    const prompt = {
      id: promptId,
      text,
      attachments,
      session:
        isHere && requested === null ? shownSession(state) : { runtimeId: null, file: requested },
      awaitsSession: requested !== null || isSessionOnItsWay(state),
      heldAfter: null,
    }
    set(({ sendQueues }) => ({ sendQueues: withQueued(sendQueues, workspaceId, prompt) }))
  },
  removeQueuedPrompt: (workspaceId, promptId) =>
    set(({ sendQueues }) => ({ sendQueues: withoutQueued(sendQueues, workspaceId, promptId) })),
  sendQueuedPromptNow: async (workspaceId, promptId) => {
    const stop = stopUnderWay(get())
    if (stop) {
      await stop
      await get().sendQueuedPromptNow(workspaceId, promptId)
      return
    }
    if (workspaceId !== shownWorkspaceId(get()) || !canPromptGoOut()) return
    const queue = get().sendQueues[workspaceId] ?? []
    const place = queue.findIndex(({ id }) => id === promptId)
    const prompt = queue[place]
    if (!prompt || !isForShownSession(get(), prompt)) return
    const isShown = whileShown(get)
    get().removeQueuedPrompt(workspaceId, promptId)
    if (await deliverPrompt(set, get, composePrompt(prompt.text, prompt.attachments))) return
    const isOpen = Object.values(get().sessionRuntimes).some(
      (tab) => isForRuntime(prompt, tab) && !isOutOfReach(tab),
    )
    if (!isOpen && !isForAnySession(prompt)) {
      get().returnToComposer(workspaceId, joinDrafts(prompt))
      return
    }
    set(({ sendQueues }) => ({ sendQueues: withQueued(sendQueues, workspaceId, prompt, place) }))
    if (isShown()) holdSendQueue(set, get)
  },
})

/** Sends the first prompt that was queued while the session loaded; no turn's end will do that. */
export async function startWithQueued(set: SetStore, get: GetStore): Promise<void> {
  // The prompt that an agent was started for goes first.
  if (get().vellStatus === 'running') await get().startVell()
  const state = get()
  if (isSessionOnItsWay(state) || state.isStreaming) return
  // Another switch of session is pending, and will call this again.
  if (!canPromptGoOut() || requestedSession() !== null) return
  const workspaceId = shownWorkspaceId(state)
  // Prompts queued behind a turn that ended in the background are due now too.
  const due = duePrompts(state)
  if (due.length === 0) return
  const runtime = state.sessionRuntimes[state.activeSessionRuntimeId ?? '']
  const hasFailed = runtime?.activity === 'failed' || runtime?.wasCutShort === true
  const next = hasFailed ? due.find(({ awaitsSession }) => awaitsSession) : due[0]
  if (next && state.vellStatus !== 'error') await get().sendQueuedPromptNow(workspaceId, next.id)
  else settleSendQueue(set, get, true)
}

/** Returns the prompts queued for a session or project that failed to open to the composer. */
export function returnQueuedFor(get: GetStore, workspaceId: string, file?: string): void {
  returnQueued(
    get,
    workspaceId,
    (prompt) => prompt.awaitsSession && (prompt.session.file === file || isForAnySession(prompt)),
  )
}

/** Left after a failed start, a session without a file has no tab that leads back to its queue. */
export const isOutOfReach = ({ status, sessionPath, active }: SessionRuntimeInfo): boolean =>
  status === 'error' && sessionPath === null && !active

/** Returns a closed tab's queue to the composer: sending it on a later reopen would surprise. */
export function returnQueuedOfClosed(get: GetStore, closed: SessionRuntimeInfo): void {
  returnQueued(get, closed.workspaceId, (prompt) => isForRuntime(prompt, closed))
}

function returnQueued(
  get: GetStore,
  workspaceId: string,
  isReturned: (prompt: QueuedPrompt) => boolean,
): void {
  const prompts = get().sendQueues[workspaceId]?.filter(isReturned) ?? []
  if (prompts.length === 0) return
  for (const { id } of prompts) get().removeQueuedPrompt(workspaceId, id)
  get().returnToComposer(workspaceId, joinDrafts(...prompts))
}
