import { sessionPreview } from '../../../shared/prompts/session-preview'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { sessionIdOfFile } from '../../model/sessions/session-id'
import type { AppStore, GetStore, Slice } from '../store'

const REFRESH_DELAY_MS = 250

export interface SessionListSlice {
  /** The recent sessions of all projects, newest first. */
  sessionList: SessionListEntry[]
  sessionsScope: 'all' | 'current'
  setSessionsScope: (scope: SessionListSlice['sessionsScope']) => void
  refreshSessionList: () => Promise<void>
}

let isRefreshing = false
let isRefreshQueued = false
let scheduledRefresh: ReturnType<typeof setTimeout> | undefined

export const createSessionListSlice: Slice<SessionListSlice> = (set, get) => ({
  sessionList: [],
  sessionsScope: 'all',
  setSessionsScope: (sessionsScope) => set({ sessionsScope }),
  refreshSessionList: async () => {
    if (isRefreshing) {
      isRefreshQueued = true
      return
    }
    isRefreshing = true
    try {
      const listed = await window.vellDesktop.session.list()
      set({ sessionList: withActiveSession(listed, get()) })
      // Only main follows which sessions a task keeps, and a click on one can't wait for its answer.
      if (get().workspaces.some(({ sessions }) => sessions)) {
        const told = await window.vellDesktop.workspace.list()
        // Their order here stays: the user may be choosing from them.
        set(({ workspaces }) => ({
          workspaces: workspaces.map((known) => told.find(({ id }) => id === known.id) ?? known),
        }))
      }
    } catch {
      // The list known before stays shown.
    }
    isRefreshing = false
    if (!isRefreshQueued) return
    isRefreshQueued = false
    await get().refreshSessionList()
  },
})

export function scheduleSessionListRefresh(get: GetStore): void {
  clearTimeout(scheduledRefresh)
  scheduledRefresh = setTimeout(() => void get().refreshSessionList(), REFRESH_DELAY_MS)
}

/** The list names the shown session's file, which the agent may just have changed. */
export function refreshSessionThenList(get: GetStore): void {
  void get()
    .refreshSessionState()
    .then(() => scheduleSessionListRefresh(get))
}

export function isActiveSessionListed({ sessionState, sessionList }: AppStore): boolean {
  const file = sessionState?.sessionFile
  return Boolean(file) && sessionList.some(({ path }) => path === file)
}

/** Lists the active session even before the agent has written its file. */
function withActiveSession(listed: SessionListEntry[], state: AppStore): SessionListEntry[] {
  const { sessionState, messages, activeWorkspace, vellEngine } = state
  const file = sessionState?.sessionFile
  const firstPrompt = messages.find(({ role }) => role === 'user')
  const hasContent = Number(sessionState?.messageCount) > 0 || firstPrompt !== undefined
  if (!file || !hasContent) return listed

  const sessionId = sessionIdOfFile(file)
  if (listed.some((row) => row.path === file || row.sessionId === sessionId)) return listed
  const row: SessionListEntry = {
    path: file,
    sessionId,
    vellSessionId: sessionState.sessionId ?? undefined,
    engine: vellEngine,
    name: sessionState.sessionName ?? null,
    preview: firstPrompt ? sessionPreview(firstPrompt.content) : null,
    contentState: 'non-empty',
    lastModified: Date.now(),
    projectPath: activeWorkspace?.path ?? '',
    projectName: activeWorkspace?.name ?? '',
  }
  return [row, ...listed]
}
