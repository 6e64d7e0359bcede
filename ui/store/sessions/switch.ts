import { isBusy } from '../../../shared/agent/activity'
import { inTurn } from '../../../shared/in-turn'
import { formatIpcError, inBackground, refusalOf } from '../../failures'
import { t } from '../../i18n'
import { addFailure } from '../chat/messages'
import { shownWorkspaceId } from '../prompts/composer'
import { returnQueuedFor } from '../prompts/send-queue'
import { leaveChat } from '../shown/leave-chat'
import { scheduleSessionListRefresh } from '../shown/list'
import { idleTurnState } from '../shown/live-turn'
import {
  arriveAtSession,
  leaveSession,
  requestSession,
  type SessionRequest,
  whileMainMoves,
} from '../shown/navigation'
import { agentOfRuntime } from '../shown/runtime-state'
import type { GetStore, SetStore } from '../store'

const COALESCE_MS = 40

const inChat = { currentView: 'chat', composerFocusRequested: true } as const

/** For when the user asks, not for when it is there: what they open on the way stays in front. */
export const chatInFront = { ...inChat, workflowPanelOpen: false } as const

let waiting: { end: () => void } | null = null

/** Switches and history backfills run one after the other. */
export const enqueueSessionStep = inTurn()

/**
 * Main has closed the shown session: shows the next one, or the same once more. That takes as long
 * as the agent's end, and the workflow runs opened meanwhile stay in front.
 */
export async function switchFromClosed(
  set: SetStore,
  get: GetStore,
  path: string,
  { keepView = false } = {},
): Promise<void> {
  leaveChat(set, { sessionLoading: true, ...(!keepView && inChat) })
  await requestSwitch(set, get, path, get().activeWorkspace?.path, { keepView: true })
}

/** Of a burst of requests only the last one reaches main. */
export async function requestSwitch(
  set: SetStore,
  get: GetStore,
  path: string,
  projectPath?: string,
  { keepView = false } = {},
): Promise<void> {
  const request = requestSession(path)
  waiting?.end()
  // At once: the keys that follow the click are for this session.
  if (!keepView) set(chatInFront)
  const { sessionState, sessionLoading, messages } = get()
  if (sessionState?.sessionFile === path && !sessionLoading && messages.length > 0) {
    request.end()
    return
  }
  await coalesce()
  if (request.isWanted()) {
    await enqueueSessionStep(async () => {
      if (request.isWanted()) await showSession(set, get, path, projectPath, request)
    })
  }
  request.end()
}

function coalesce(): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      waiting = null
      resolve()
    }
    const timer = setTimeout(end, COALESCE_MS)
    waiting = { end }
  })
}

async function showSession(
  set: SetStore,
  get: GetStore,
  path: string,
  projectPath: string | undefined,
  { begin, isWanted }: SessionRequest,
): Promise<void> {
  begin()
  const fail = (content: string) => {
    returnQueuedFor(get, shownWorkspaceId(get()), path)
    set({ sessionLoading: false, awaitedSessionFile: null, ...idleTurnState() })
    addFailure(get, content)
    // Its file may have been deleted in a terminal.
    scheduleSessionListRefresh(get)
  }
  leaveSession(get().activeSessionRuntimeId)
  leaveChat(set, { sessionLoading: true, awaitedSessionFile: path, activeSessionRuntimeId: null })
  try {
    const runtime = await whileMainMoves(window.vellDesktop.session.switch(path, projectPath))
    const refusal = refusalOf(runtime)
    if (!isWanted()) {
      if (refusal === null) leaveSession(runtime.runtimeId)
      return
    }
    if (refusal !== null) {
      fail(refusal || t('store.messages.cannotActivateSession'))
      return
    }
    arriveAtSession()
    const workspaceId = get().activeWorkspace?.id
    if (workspaceId) inBackground(window.vellDesktop.ui.flushPendingPrompts(workspaceId))
    set({
      newSessionStartSuppressed: false,
      sessionLoading: runtime.status !== 'running',
      ...agentOfRuntime(runtime),
    })
    if (runtime.status === 'running') void get().reloadActiveSession({ refreshList: false })
    if (isBusy(runtime)) set({ isStreaming: true, reattachedMidTurn: true })
    scheduleSessionListRefresh(get)
  } catch (error) {
    if (isWanted()) fail(t('store.messages.switchSessionError', { detail: formatIpcError(error) }))
  }
}
