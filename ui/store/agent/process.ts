import type {
  AgentEngineKind,
  AgentInstallInfo,
  VellStartOptions,
  VellStartupPhase,
  VellStatus,
} from '../../../shared/types/agent'
import { formatIpcError } from '../../failures'
import { requestSwitch } from '../sessions/switch'
import { shownSession } from '../shown/identity'
import { whileShown, whileUserStays } from '../shown/questions'
import { agentOfStatus } from '../shown/runtime-state'
import type { AppStore, Slice } from '../store'

/** The agent process of the shown session. */
export interface AgentSlice {
  vellStatus: VellStatus['status']
  vellStartupPhase: VellStartupPhase | null
  vellPid: number | null
  vellError: string | null
  vellEngine: AgentEngineKind
  agentInstallInfo: AgentInstallInfo | null
  /** The last session tab was closed: no agent starts until the user enters a session again. */
  newSessionStartSuppressed: boolean
  startVell: (options?: VellStartOptions) => Promise<void>
  stopVell: () => Promise<void>
  restartVell: (options?: VellStartOptions) => Promise<void>
  /** True when the active workspace's last session was reopened. */
  openLastSession: () => Promise<boolean>
  ensureNewSessionStarted: () => void
  loadAgentInstallInfo: () => Promise<void>
}

interface PendingStart {
  workspaceId: string | null
  /** What follows may take longer than the agent lives. */
  hasAgent: boolean
  run: Promise<void>
}

let pendingStart: PendingStart | null = null
let pendingOpen: Promise<boolean> | null = null

export const createAgentSlice: Slice<AgentSlice> = (set, get) => {
  const fail = (error: unknown) =>
    set({ vellStatus: 'error', vellStartupPhase: null, vellError: formatIpcError(error) })

  const refreshSession = async (isCurrent: () => boolean) => {
    const { refreshSessionState, refreshSessionStats, refreshSessionList } = get()
    for (const refresh of [refreshSessionState, refreshSessionStats, refreshSessionList]) {
      if (!isCurrent()) return
      await refresh()
    }
  }

  const start = async (
    workspaceId: string | null,
    options: VellStartOptions | undefined,
    onAgent: () => void,
  ) => {
    // The last session may bring its own agent.
    if (pendingOpen) await pendingOpen
    const { activeWorkspace, awaitedWorkspaceId } = get()
    // On the way to another workspace, main would start the agent there.
    if ((activeWorkspace?.id ?? null) !== workspaceId || awaitedWorkspaceId !== null) return
    if (get().vellStatus === 'running') return
    if (workspaceId === null) {
      get().showChatHint('noProject')
      return
    }
    const isCurrent = whileShown(get)
    try {
      const status = await window.vellDesktop.vell.start({ continueSession: false, ...options })
      if (!isCurrent()) return
      set(agentOfStatus(status))
      if (status.status !== 'running') return
      onAgent()
      await refreshSession(isCurrent)
      if (isCurrent()) await get().maybeWarnWorkspacePermissionRules()
    } catch (error) {
      if (isCurrent()) fail(error)
    }
  }

  const openLast = async (folder: string) => {
    const isStaying = whileUserStays(get)
    set({ sessionLoading: true })
    const file = await window.vellDesktop.session.resumeTarget(folder).catch(() => null)
    if (!isStaying()) return false
    if (!file) {
      set({ sessionLoading: false })
      return false
    }
    // Also behind the home screen, which stays in front.
    await requestSwitch(set, get, file, folder, { keepView: true })
    if (isStaying()) void get().maybeWarnWorkspacePermissionRules()
    return true
  }

  return {
    vellStatus: 'stopped',
    vellStartupPhase: null,
    vellPid: null,
    vellError: null,
    vellEngine: 'vell',
    agentInstallInfo: null,
    newSessionStartSuppressed: false,
    startVell: async (options) => {
      const workspaceId = get().activeWorkspace?.id ?? null
      const hasEnded = pendingStart?.hasAgent && get().vellStatus === 'stopped'
      if (!pendingStart || pendingStart.workspaceId !== workspaceId || hasEnded) {
        const pending: PendingStart = { workspaceId, hasAgent: false, run: Promise.resolve() }
        pendingStart = pending
        pending.run = start(workspaceId, options, () => {
          pending.hasAgent = true
        }).finally(() => {
          if (pendingStart === pending) pendingStart = null
        })
      }
      await pendingStart.run
    },
    stopVell: async () => {
      const isCurrent = whileShown(get)
      try {
        const status = await window.vellDesktop.vell.stop()
        if (isCurrent()) set(agentOfStatus(status))
      } catch (error) {
        if (isCurrent()) fail(error)
      }
    },
    restartVell: async (options) => {
      // Without a project no agent runs that could be out of date.
      if (!get().activeWorkspace) return
      const isCurrent = whileShown(get)
      const cutsTurn = get().isStreaming
      const { file } = shownSession(get())
      try {
        const status = await window.vellDesktop.vell.restart(options)
        if (!isCurrent()) return
        set(agentOfStatus(status))
        if (status.status !== 'running') return
        // Only the session itself knows how much of the turn it has kept, if it was written at all.
        if (cutsTurn && shownSession(get()).file === file)
          void get().reloadActiveSession({ refreshList: false })
        await refreshSession(isCurrent)
      } catch (error) {
        if (isCurrent()) fail(error)
      }
    },
    openLastSession: async () => {
      const folder = get().activeWorkspace?.path
      if (!folder) return false
      const open = openLast(folder).finally(() => {
        if (pendingOpen === open) pendingOpen = null
      })
      pendingOpen = open
      return open
    },
    ensureNewSessionStarted: () => {
      if (newSessionViewWorkspaceId(get())) void get().startVell()
    },
    loadAgentInstallInfo: async () => {
      try {
        set({ agentInstallInfo: await window.vellDesktop.vell.agentInfo() })
      } catch {
        // The last report stays: a failed look doesn't mean that the agent is gone.
      }
    },
  }
}

/** The workspace whose empty new-session view may start an agent by itself. */
export function newSessionViewWorkspaceId(state: AppStore): string | null {
  const isIdleNewSession =
    state.vellStatus === 'stopped' &&
    state.awaitedWorkspaceId === null &&
    !state.sessionLoading &&
    !state.sessionState &&
    state.messages.length === 0 &&
    !state.newSessionStartSuppressed
  return isIdleNewSession ? (state.activeWorkspace?.id ?? null) : null
}
