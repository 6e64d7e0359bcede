import type { WorkflowRun } from '../../../shared/types/workflows'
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
  refreshWorkflowRuns: () => Promise<void>
}

export const createWorkflowsSlice: Slice<WorkflowsSlice> = (set) => ({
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
  refreshWorkflowRuns: async () => {
    try {
      set({ workflowRuns: await window.vellDesktop.workflows.list() })
    } catch {
      set({ workflowRuns: [] })
    }
  },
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
