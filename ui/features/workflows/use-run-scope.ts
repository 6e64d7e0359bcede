import { useMemo } from 'react'
import type { WorkflowRun } from '../../../shared/types/workflows'
import type { Workspace } from '../../../shared/types/workspace'
import { filterRunsBySession, filterRunsByWorkspace } from '../../model/workflows/runs'
import { useAppStore } from '../../store'

/** What the panel is about, and the runs of that. */
export interface RunScope {
  sessionId: string | null
  workspace: Workspace | undefined
  runs: WorkflowRun[]
}

export function useRunScope(): RunScope {
  const all = useAppStore((state) => state.workflowRuns)
  const sessionId = useAppStore((state) => state.workflowPanelFilter)
  // A project that is no workspace is no scope either.
  const workspace = useAppStore(({ workspaces, workflowPanelWorkspaceId }) =>
    workspaces.find(({ id }) => id === workflowPanelWorkspaceId),
  )
  return useMemo(() => {
    const runs = filterRunsByWorkspace(filterRunsBySession(all, sessionId), workspace?.id ?? null)
    return { sessionId, workspace, runs }
  }, [all, sessionId, workspace])
}
