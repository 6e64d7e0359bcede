import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { formatIpcError, refusalOf } from '../../failures'
import { t } from '../../i18n'
import { addFailure } from '../chat/messages'
import { leaveChat } from '../shown/leave-chat'
import { scheduleSessionListRefresh } from '../shown/list'
import { idleTurnState } from '../shown/live-turn'
import { beginNavigation, whileMainMoves, whileShownCloses } from '../shown/navigation'
import { whileUserStays } from '../shown/questions'
import { withoutRuntime } from '../shown/runtime-state'
import type { AppStore, GetStore, SetStore, Slice } from '../store'
import { isChatVisible } from '../views/workflows'
import { hasBackgroundWork, looksAtWork } from './at-work'
import { followRuntime } from './follow-runtime'
import { resumeLoading } from './history'
import { showNewSession } from './show-new-session'
import { switchFromClosed } from './switch'
import { launchTask, type TaskLaunch } from './task-launch'

/** Every session tab is a runtime: an agent process of its own in main. */
export interface SessionTabsSlice {
  /** By runtime id, in the order they were first seen. */
  sessionRuntimes: Record<string, SessionRuntimeInfo>
  /** The runtime whose session the chat shows. */
  activeSessionRuntimeId: string | null
  createNewSession: () => Promise<void>
  /** True when a session started with the prompt. */
  launchTask: (task: TaskLaunch) => Promise<boolean>
  closeSessionTab: (runtimeId: string) => Promise<void>
  handleSessionRuntime: (runtime: SessionRuntimeInfo) => void
}

export const createSessionTabsSlice: Slice<SessionTabsSlice> = (set, get) => ({
  sessionRuntimes: {},
  activeSessionRuntimeId: null,
  createNewSession: async () => {
    const isCurrent = beginNavigation()
    try {
      const runtime = await whileMainMoves(window.vellDesktop.session.createNew())
      if (!isCurrent()) return
      const refusal = refusalOf(runtime)
      if (refusal !== null) {
        addFailure(get, refusal || t('store.messages.cannotCreateSession'))
        set(idleTurnState())
        resumeLoading(set, get)
        return
      }
      showNewSession(set, runtime, {
        composerFocusRequested: true,
        newSessionStartSuppressed: false,
        sessionLoading: false,
      })
      scheduleSessionListRefresh(get)
    } catch (error) {
      if (!isCurrent()) return
      addFailure(get, t('store.messages.newSessionError', { detail: formatIpcError(error) }))
      resumeLoading(set, get)
    }
  },
  launchTask: (task) => launchTask(set, get, task),
  closeSessionTab: async (runtimeId) => {
    if (!get().sessionRuntimes[runtimeId]) return
    const isShown = () =>
      runtimeId === get().activeSessionRuntimeId || get().sessionRuntimes[runtimeId]?.active
    // No prompt may go to an agent that is about to end.
    const whileClosing = <Answer>(step: Promise<Answer>) =>
      isShown() ? whileShownCloses(get, whileUserStays(get), step) : step
    try {
      const isAtWork =
        looksAtWork(get(), runtimeId) || (await whileClosing(hasBackgroundWork(runtimeId)))
      if (isAtWork) {
        const confirmed = await get().requestConfirm({
          title: t('store.confirm.closeSessionTabTitle'),
          message: t('store.confirm.closeSessionTabMessage'),
          confirmLabel: t('store.confirm.closeTabLabel'),
          cancelLabel: t('store.confirm.keepWorkingLabel'),
          danger: true,
        })
        if (!confirmed) return
      }
      const wasShown = isShown()
      const isStaying = whileUserStays(get)
      const closed = await whileClosing(window.vellDesktop.session.closeRuntime(runtimeId))
      if (!closed) return
      set((state) => withoutRuntime(state, runtimeId))
      if (wasShown && isStaying()) await showNextTab(set, get, closed.replacementSessionPath)
      await get().refreshSessionList()
    } catch (error) {
      addFailure(get, t('store.messages.closeSessionError', { detail: formatIpcError(error) }))
    }
  },
  handleSessionRuntime: (runtime) => followRuntime(set, get, runtime),
})

async function showNextTab(set: SetStore, get: GetStore, path: string | null): Promise<void> {
  const { sessionRuntimes, activeSessionRuntimeId } = get()
  // Main has told of it already, also when it has no file yet.
  const next = sessionRuntimes[activeSessionRuntimeId ?? '']
  const file = path ?? next?.sessionPath
  if (file) {
    await switchFromClosed(set, get, file)
    return
  }
  leaveChat(set, {
    sessionLoading: false,
    ...(next && { extensionUiRequest: get().extensionUiRequest }),
    ...(!next && {
      activeSessionRuntimeId: null,
      vellStatus: 'stopped',
      vellPid: null,
      vellError: null,
      newSessionStartSuppressed: true,
    }),
  })
}

/** A workspace's session tabs, newest first. */
export function sessionTabs(
  runtimes: Record<string, SessionRuntimeInfo>,
  workspaceId: string | undefined,
): SessionRuntimeInfo[] {
  return Object.values(runtimes)
    .filter((runtime) => runtime.workspaceId === workspaceId && runtime.sessionPath)
    .reverse()
}

export function adjacentTabIndex(
  activeIndex: number,
  count: number,
  direction: 'next' | 'previous',
): number | null {
  if (count === 0) return null
  if (activeIndex < 0) return direction === 'next' ? 0 : count - 1
  return (activeIndex + (direction === 'next' ? 1 : count - 1)) % count
}

/** The tab in front of the user, if any. */
export const sessionTabToClose = (state: AppStore): string | null =>
  isChatVisible(state) ? state.activeSessionRuntimeId : null
