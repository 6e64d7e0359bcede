import { sessionPreview, truncateTitle } from '../../../shared/prompts/session-preview'
import { cutText } from '../../../shared/text/cut-text'
import type { ForkPoint } from '../../../shared/types/sessions'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { draftOfPrompt, imagesOf } from '../../model/prompts/compose-prompt'
import { forkPointForUserMessage, normalizeForkMessages } from '../../model/sessions/fork-points'
import { buildLineageTree, type SessionLineageNode } from '../../model/sessions/lineage'
import { addFailure, addNotice } from '../chat/messages'
import { shownWorkspaceId } from '../prompts/composer'
import { holdSendQueue } from '../prompts/queued'
import { sendAgain } from '../prompts/send-again'
import { readMessages, watchStoppedSteers } from '../prompts/stopped-steers'
import { whileMainMoves } from '../shown/navigation'
import { whileShown, whileUserStays } from '../shown/questions'
import type { AppStore, GetStore, SetStore, Slice } from '../store'
import { hasBackgroundWork, hasOtherWork } from './at-work'

const EDITED_TITLE_MAX_CHARS = 24
const BRANCH_EXCERPT_LENGTH = 100

/** What stops the answer that the shown session is still writing. */
type SessionChange = 'fork' | 'clone' | 'changeFolder' | 'permissionMode' | 'restart'

export interface ForksSlice {
  /** The places where the shown session can be forked. */
  forkMessages: ForkPoint[]
  lineage: SessionLineageNode[]
  confirmSessionChange: (change: SessionChange) => Promise<boolean>
  setSessionName: (name: string) => Promise<void>
  loadForkMessages: () => Promise<void>
  /** True when the fork is shown. */
  forkFrom: (entryId: string, onRefusal?: (reason: string) => void) => Promise<boolean>
  /** Forks at a prompt of the chat, and says so in the fork. */
  branchFrom: (messageId: string) => Promise<void>
  cloneBranch: () => Promise<void>
  /** True when the conversation went on from before that message with the new text. */
  editAndResend: (messageId: string, text: string) => Promise<boolean>
  loadLineage: () => Promise<void>
}

let pendingResend: { messageId: string; text: string; run: Promise<boolean> } | null = null
/** The ids of the prompts at which a fork is under way. */
const branching = new Set<string>()
let pendingClone: { isStaying: () => boolean; run: Promise<void> } | null = null

export const createForksSlice: Slice<ForksSlice> = (set, get) => ({
  forkMessages: [],
  lineage: [],
  confirmSessionChange: async (change) => {
    const { isStreaming, sessionRuntimes, activeSessionRuntimeId, requestConfirm } = get()
    const runtime = sessionRuntimes[activeSessionRuntimeId ?? '']
    const endsAnswer = isStreaming || runtime?.owesAnswer === true
    // For a new mode, main lets background work come to its end.
    if (!endsAnswer && change !== 'changeFolder' && change !== 'restart') return true
    const isShown = whileShown(get)
    const endsMore = await endsOtherWork(get(), change)
    if (!endsAnswer && !endsMore) return true
    const isConfirmed = await requestConfirm({
      title: t('store.confirm.stillWorkingTitle'),
      ...sessionChangePrompt(change, endsMore),
      cancelLabel: t('store.confirm.keepWorkingLabel'),
      danger: true,
    })
    // The user stops the turn: its end sends nothing.
    if (isConfirmed && isShown()) holdSendQueue(set, get)
    return isConfirmed
  },
  setSessionName: async (name) => {
    try {
      await window.vellDesktop.session.setName(name)
    } catch {
      // The session keeps the name it had.
    }
  },
  loadForkMessages: async () => {
    const isShown = whileShown(get)
    const points = await window.vellDesktop.session.getForkMessages().catch(() => [])
    if (isShown()) set({ forkMessages: normalizeForkMessages(points) })
  },
  forkFrom: async (entryId, onRefusal) => {
    const isStaying = whileUserStays(get)
    if (!(await get().confirmSessionChange('fork')) || !isStaying()) return false
    const returnUnread = watchStoppedSteers(set, get)
    const reply = await whileMainMoves(window.vellDesktop.session.fork(entryId), isStaying)
    if (!reply?.success) {
      onRefusal?.(reply?.error || t('store.messages.unknownError'))
      return false
    }
    const isForked = reply.data?.cancelled !== true
    if (isForked) returnUnread()
    if (!isStaying()) return false
    if (isForked) {
      // What the page told may be about the part that is left behind.
      set(({ messages }) => ({ messages: messages.filter(({ role }) => role !== 'system') }))
    }
    await get().reloadActiveSession()
    return isForked && isStaying()
  },
  branchFrom: async (messageId) => {
    // A double click is meant to make one branch.
    if (branching.has(messageId)) return
    branching.add(messageId)
    await branchFrom(get, messageId).finally(() => branching.delete(messageId))
  },
  cloneBranch: () => {
    // A double click is meant to make one copy.
    if (pendingClone?.isStaying()) return pendingClone.run
    const isStaying = whileUserStays(get)
    const run = cloneBranch(set, get, isStaying).finally(() => {
      if (pendingClone?.run === run) pendingClone = null
    })
    pendingClone = { isStaying, run }
    return run
  },
  editAndResend: (messageId, text) => {
    // A double click is meant to send it once.
    if (pendingResend?.messageId === messageId && pendingResend.text === text) {
      return pendingResend.run
    }
    const run = editAndResend(get, messageId, text).finally(() => {
      if (pendingResend?.run === run) pendingResend = null
    })
    pendingResend = { messageId, text, run }
    return run
  },
  loadLineage: async () => {
    try {
      set({ lineage: buildLineageTree(await window.vellDesktop.session.getLineage()) })
    } catch {
      set({ lineage: [] })
    }
  },
})

/** Null when the user has gone to another session meanwhile. */
async function findForkPoint(
  get: GetStore,
  messageId: string,
  isStaying: () => boolean,
): Promise<ForkPoint | null> {
  await get().loadForkMessages()
  if (!isStaying()) return null
  const point = forkPointForUserMessage(readMessages(get()), messageId, get().forkMessages)
  if (!point) throw new Error(t('store.messages.editNotInSession'))
  return point
}

async function branchFrom(get: GetStore, messageId: string): Promise<void> {
  const isStaying = whileUserStays(get)
  const prompt = get().messages.find(({ id }) => id === messageId)?.content ?? ''
  const fail = (detail: string) => {
    if (isStaying()) addFailure(get, t('store.messages.branchError', { detail }))
  }
  try {
    const point = await findForkPoint(get, messageId, isStaying)
    if (!point || !(await get().forkFrom(point.entryId, fail))) return
    const isCut = prompt.length > BRANCH_EXCERPT_LENGTH
    const excerpt = cutText(prompt, BRANCH_EXCERPT_LENGTH) + (isCut ? '...' : '')
    addNotice(get, t('chat.message.branchedFrom', { excerpt }))
  } catch (error) {
    fail(formatIpcError(error))
  }
}

async function cloneBranch(set: SetStore, get: GetStore, isStaying: () => boolean): Promise<void> {
  if (!(await get().confirmSessionChange('clone')) || !isStaying()) return
  const returnUnread = watchStoppedSteers(set, get)
  const reply = await whileMainMoves(window.vellDesktop.session.clone(), isStaying)
  if (!reply?.success) return
  returnUnread()
  if (isStaying()) await get().reloadActiveSession()
}

async function editAndResend(get: GetStore, messageId: string, text: string): Promise<boolean> {
  const workspaceId = shownWorkspaceId(get())
  const isStaying = whileUserStays(get)
  const message = get().messages.find(({ id }) => id === messageId)
  const isForked = await forkBefore(get, messageId, isStaying)
  if (!isStaying()) {
    // The text was for the session that is left, and its row has gone with that.
    const options = message && imagesOf(message)
    get().returnToComposer(workspaceId, draftOfPrompt({ message: text, options }))
    return false
  }
  if (isForked && message) await sendAgain(get, message, text)
  return isForked
}

async function forkBefore(
  get: GetStore,
  messageId: string,
  isStaying: () => boolean,
): Promise<boolean> {
  try {
    const point = await findForkPoint(get, messageId, isStaying)
    if (!point) return false
    const { forkMessages, sessionState } = get()
    const title = sessionTitleForFork(sessionState?.sessionName, forkMessages)
    if (!(await get().forkFrom(point.entryId))) return false
    if (title) {
      const name = truncateTitle(title, EDITED_TITLE_MAX_CHARS)
      await get().setSessionName(t('store.messages.editedSessionName', { title: name }))
    }
    return true
  } catch (error) {
    if (isStaying()) {
      addFailure(get, t('store.messages.editResendError', { detail: formatIpcError(error) }))
    }
    return false
  }
}

/** Whether a change ends more than the answer in the chat. */
async function endsOtherWork(state: AppStore, change: SessionChange): Promise<boolean> {
  if (change === 'fork' || change === 'clone') return false
  // All agents of a project move with it.
  if (change === 'changeFolder') return hasOtherWork(state)
  const { activeSessionRuntimeId: runtimeId } = state
  return runtimeId !== null && hasBackgroundWork(runtimeId)
}

function sessionChangePrompt(
  change: SessionChange,
  endsMore: boolean,
): { message: string; confirmLabel: string } {
  const confirm = {
    fork: 'forkAnywayLabel',
    clone: 'cloneAnywayLabel',
    changeFolder: 'changeAnywayLabel',
    permissionMode: 'changeAnywayLabel',
    restart: 'restartAnywayLabel',
  } as const
  return {
    message: t(`store.confirm.${endsMore ? 'restart' : change}Message`),
    confirmLabel: t(`store.confirm.${confirm[change]}`),
  }
}

function sessionTitleForFork(
  sessionName: string | null | undefined,
  points: ForkPoint[],
): string | null {
  // Of a long conversation the page shows only the end.
  return sessionName?.trim() || sessionPreview(points[0]?.text ?? '')
}
