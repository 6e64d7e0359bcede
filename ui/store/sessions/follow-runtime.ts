import { isBusy, isWorking } from '../../../shared/agent/activity'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { t } from '../../i18n'
import { addFailure } from '../chat/messages'
import { completeTurn } from '../chat/turn'
import { acceptedPromptAwaitsRun, forgetPrompt } from '../prompts/agent-runs'
import { holdSendQueue, withSessionFile } from '../prompts/queued'
import { isOutOfReach, returnQueuedOfClosed } from '../prompts/send-queue'
import { watchStoppedSteers } from '../prompts/stopped-steers'
import { chatMemory } from '../shown/chat-memory'
import { isHistoryLoading, isHistoryUnread } from '../shown/history-loads'
import { leaveChat } from '../shown/leave-chat'
import { refreshSessionThenList } from '../shown/list'
import {
  arriveAtSession,
  isBetweenSessions,
  isLeftRuntime,
  isMainMoving,
  requestedSession,
} from '../shown/navigation'
import { agentOfRuntime, withoutRuntime } from '../shown/runtime-state'
import type { GetStore, SetStore } from '../store'
import { enqueueAttachBackfill } from './history'

/** Its agent is gone, and with it what steered the turn but was not read yet. */
function endLostTurn(set: SetStore, get: GetStore): void {
  const { isStreaming, pendingSteering } = get()
  if (!isStreaming && pendingSteering.length === 0) return
  const returnUnread = watchStoppedSteers(set, get)
  if (isStreaming) completeTurn(set, get)
  set({ isStreaming: false, reattachedMidTurn: false, pendingSteering: [], pendingFollowUp: [] })
  returnUnread()
}

/** Takes a record that main pushed; the chat follows the one of its session. */
export function followRuntime(set: SetStore, get: GetStore, runtime: SessionRuntimeInfo): void {
  const { runtimeId, status } = runtime
  if (runtime.closed) {
    if (get().activeSessionRuntimeId === runtimeId) endLostTurn(set, get)
    set((state) => withoutRuntime(state, runtimeId))
    returnQueuedOfClosed(get, runtime)
    return
  }
  if (runtime.returnedTask !== undefined) {
    get().returnToComposer(runtime.workspaceId, { text: runtime.returnedTask, attachments: [] })
  }
  const before = get()
  const known = before.sessionRuntimes[runtimeId]
  const hasNewRefusal =
    runtime.promptRefusal !== undefined && runtime.promptRefusal !== known?.promptRefusal
  const wasShown = before.activeSessionRuntimeId === runtimeId
  // On the way to another session, main may still speak of the one that is left.
  const isShown = runtime.active && !isLeftRuntime(runtimeId)
  const isStopped = status === 'stopped' || status === 'error'
  set((state) => ({
    sessionRuntimes: { ...state.sessionRuntimes, [runtimeId]: runtime },
    sendQueues: withSessionFile(state.sendQueues, runtime),
    ...(!isShown && wasShown && { activeSessionRuntimeId: null }),
    ...(isShown && {
      ...agentOfRuntime(runtime),
      ...(isStopped && { sessionLoading: false }),
    }),
  }))
  if (isOutOfReach(runtime)) returnQueuedOfClosed(get, runtime)
  if (!isShown) return
  if (isBetweenSessions()) arriveAtSession()
  // Main has begun a session: the turn in the chat is of the one that is left, and goes on there.
  if (!known?.active && isMainMoving() && requestedSession() === null) {
    leaveChat(set, { sessionLoading: false })
  }

  if (runtime.workspaceId === get().activeWorkspace?.id) {
    const { isStreaming, reattachedMidTurn, sessionLoading } = get()
    if (isStopped) chatMemory().endedFile = get().sessionState?.sessionFile ?? null
    else if (isWorking(runtime)) chatMemory().endedFile = null
    // What waits for the end of a turn doesn't follow one that was cut short.
    if (runtime.wasCutShort && known && !known.wasCutShort) holdSendQueue(set, get)

    if (isStopped) {
      endLostTurn(set, get)
      // An agent that is told to stop fails at nothing new.
      const hasEnded = runtime.activity === 'failed' && known && known.activity !== 'failed'
      const owesAnything =
        hasEnded && (isWorking(known) || acceptedPromptAwaitsRun() || isHistoryUnread(runtimeId))
      if (owesAnything) {
        const detail = runtime.error || t('errors.vell.processExited')
        addFailure(get, t('store.messages.error', { detail }))
        if (acceptedPromptAwaitsRun()) forgetPrompt({ isUnread: true })
        holdSendQueue(set, get)
      }
    } else if (isWorking(runtime) && !isStreaming && (!sessionLoading || wasShown)) {
      set({ isStreaming: true, reattachedMidTurn: true })
    } else if (!isBusy(runtime) && reattachedMidTurn) {
      set({ isStreaming: false, reattachedMidTurn: false })
      void enqueueAttachBackfill(set, get)
    } else if (hasNewRefusal) {
      void enqueueAttachBackfill(set, get)
    }
  }

  const { sessionPath } = runtime
  const hasNewFile = sessionPath !== null && sessionPath !== get().sessionState?.sessionFile
  const isUnread = known?.status !== 'running' && isHistoryUnread(runtimeId)
  // An agent may name its file only once it has written to it.
  const mustLoad = hasNewFile || isUnread || get().sessionLoading
  if (isHistoryLoading(runtimeId)) return
  const isChatEmpty = get().messages.every(({ role }) => role === 'system')
  // What was said stands in its file, also where no agent starts. After an earlier failure, a
  // session that is opened again is about to be tried again.
  if (status === 'error' && known?.status !== 'error' && sessionPath && isChatEmpty) {
    void get().reloadActiveSession({ refreshList: false })
  }
  if (status !== 'running') return
  if (!mustLoad) {
    // An agent that main has started again may have another model or thinking level.
    if (known && known.status !== 'running') refreshSessionThenList(get)
    return
  }
  // Had the agent written its session before it ended, the next one would have gone on with it.
  const { endedFile } = chatMemory()
  const isOnlyInChat = endedFile !== null && endedFile === get().sessionState?.sessionFile
  if (isOnlyInChat && !isUnread) refreshSessionThenList(get)
  else void get().reloadActiveSession({ refreshList: false })
}
