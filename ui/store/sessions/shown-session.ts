import type { AgentSessionState } from '../../../shared/types/agent'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { isRecord } from '../../../shared/values'
import { whileShown } from '../shown/questions'
import { readSessionState } from '../shown/reported'
import { createStaleGuard } from '../stale-guard'
import type { Slice } from '../store'
import { loadHistory } from './history'
import { isWorkspaceShown, provideWorkspace, workspaceWithSession } from './provide-workspace'
import { requestSwitch } from './switch'

interface SessionState extends AgentSessionState {
  messageCount?: number
  isCompacting?: boolean
}

export interface SessionStats {
  contextUsage?: { percent: number | null; tokens: number | null; contextWindow: number }
  tokens?: { input: number; output: number }
  cost?: number
  totalMessages?: number
  [field: string]: unknown
}

/** The session that the chat shows. */
export interface SessionSlice {
  /** What its agent says about it. */
  sessionState: SessionState | null
  sessionStats: SessionStats | null
  sessionLoading: boolean
  /** The file of the session that main was asked for, before anything else of it is known. */
  awaitedSessionFile: string | null
  switchSession: (
    sessionPath: string,
    projectPath?: string,
    options?: { keepView: boolean },
  ) => Promise<void>
  reloadActiveSession: (options?: { refreshList?: boolean }) => Promise<void>
  /** False when its project could not be opened, or the user keeps unsaved edits. */
  openSessionItem: (session: Pick<SessionListEntry, 'path' | 'projectPath'>) => Promise<boolean>
  refreshSessionState: () => Promise<void>
  refreshSessionStats: () => Promise<void>
}

const stateRequests = createStaleGuard()
const statsRequests = createStaleGuard()

export const createSessionSlice: Slice<SessionSlice> = (set, get) => ({
  sessionState: null,
  sessionStats: null,
  sessionLoading: false,
  awaitedSessionFile: null,
  switchSession: (...request) => requestSwitch(set, get, ...request),
  reloadActiveSession: (options) => loadHistory(set, get, options),
  openSessionItem: async ({ path, projectPath }) => {
    const { activateWorkspace, switchSession, activeWorkspace } = get()
    let folder = projectPath
    let keepView = false
    const owner = workspaceWithSession(get(), path)
    const isElsewhere = owner !== undefined && owner.id !== activeWorkspace?.id
    if (isElsewhere || (projectPath && !isWorkspaceShown(get(), projectPath))) {
      const workspace = owner ?? (await provideWorkspace(get, projectPath))
      // Without one main refuses the session, and the chat says why.
      const options = { awaitingSession: true }
      if (workspace && !(await activateWorkspace(workspace.id, options))) return false
      // It may be open under another path.
      if (workspace) folder = workspace.path
      // With its project, the chat has come in front.
      keepView = workspace !== undefined
    }
    await switchSession(path, folder || undefined, { keepView })
    return true
  },
  refreshSessionState: async () => {
    const isLatest = stateRequests.begin()
    const isShown = whileShown(get)
    try {
      const reply = await window.vellDesktop.session.getState()
      if (!isLatest() || !isShown() || !reply?.success || !isRecord(reply.data)) return
      set({ sessionState: readSessionState(reply.data) })
      void get().refreshSubagentTasks()
    } catch {
      // The state known before stays shown.
    }
  },
  refreshSessionStats: async () => {
    const isLatest = statsRequests.begin()
    const isShown = whileShown(get)
    try {
      const reply = await window.vellDesktop.session.getStats()
      if (isLatest() && isShown() && reply?.success && reply.data) set({ sessionStats: reply.data })
    } catch {
      // The statistics known before stay shown.
    }
  },
})
