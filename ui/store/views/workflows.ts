import type { WorkflowRun } from '../../../shared/types/workflows'
import { keepUnchanged } from '../../model/keep-unchanged'
import { runKey } from '../../model/workflows/runs'
import { oneAtATime } from '../one-at-a-time'
import type { AppStore, Slice } from '../store'

export interface WorkflowsSlice {
  workflowRuns: WorkflowRun[]
  workflowPanelOpen: boolean
  /** The session the panel is about, if any. */
  workflowPanelFilter: string | null
  /** The workspace the panel is about; null lists the runs of all. */
  workflowPanelWorkspaceId: string | null
  setWorkflowPanelOpen: (open: boolean) => void
  openWorkflowRunsForSession: (sessionId: string) => void
  openWorkflowRunsForWorkspace: (workspaceId: string | null) => void
  /** Runs that have not changed stay the same objects. */
  refreshWorkflowRuns: () => Promise<void>
}

export const createWorkflowsSlice: Slice<WorkflowsSlice> = (set, get) => ({
  workflowRuns: [],
  workflowPanelOpen: false,
  workflowPanelFilter: null,
  workflowPanelWorkspaceId: null,
  setWorkflowPanelOpen: (open) =>
    set(
      open
        ? { workflowPanelOpen: true, workflowPanelFilter: null, workflowPanelWorkspaceId: null }
        : { workflowPanelOpen: false },
    ),
  openWorkflowRunsForSession: (sessionId) =>
    set({
      workflowPanelOpen: true,
      workflowPanelFilter: sessionId,
      workflowPanelWorkspaceId: null,
    }),
  openWorkflowRunsForWorkspace: (workspaceId) =>
    set({
      workflowPanelOpen: true,
      workflowPanelFilter: null,
      workflowPanelWorkspaceId: workspaceId,
    }),
  refreshWorkflowRuns: oneAtATime(async () => {
    const listed = await window.vellDesktop.workflows.list().catch(() => [])
    const workflowRuns = keepUnchanged(get().workflowRuns, listed, runKey)
    if (workflowRuns !== get().workflowRuns) set({ workflowRuns })
  }),
})

/** The runs of all workspaces take the place of the current view. */
export function isGlobalWorkflowOpen(state: AppStore): boolean {
  return (
    state.workflowPanelOpen && !state.workflowPanelFilter && state.workflowPanelWorkspaceId === null
  )
}

/** False behind another view: the chat and its side panels then neither fetch nor listen. */
export const isChatVisible = (state: AppStore): boolean =>
  state.currentView === 'chat' && !isGlobalWorkflowOpen(state)
