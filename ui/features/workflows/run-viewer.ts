/*
 * Holds the open run and the chosen step in a small store, and fetches the run's details over the
 * desktop bridge. Opening, leaving and refreshing each begin a new turn of one shared guard, so an
 * answer that belongs to an earlier turn is dropped. Choosing a step begins none.
 */
import { createStore } from 'zustand'
import type { WorkflowAgentDetail, WorkflowRunDetail } from '../../../shared/types/workflows'
import { isSameData } from '../../../shared/values'
import { isTerminalRun } from '../../../shared/workflows/run-rules'
import { keepUnchanged } from '../../model/keep-unchanged'
import { type RunRef, runKey } from '../../model/workflows/runs'
import { createStaleGuard } from '../../store/stale-guard'

/** The run that the panel has open, and the step within it. */
export interface RunViewer {
  detail: WorkflowRunDetail | null
  agent: WorkflowAgentDetail | null
  isLoading: boolean
  open: (run: RunRef) => Promise<void>
  /** Back to the list. An answer that is still on its way replaces nothing. */
  leave: () => void
  select: (agent: WorkflowAgentDetail | null) => void
  /** Only while that run is the open one. */
  refresh: (run: RunRef) => Promise<void>
  /** Refreshes the open run unless it has ended. */
  follow: () => Promise<void>
}

const LIST = { detail: null, agent: null, isLoading: false }

/**
 * A failed request becomes null: opening then ends back at the list, and refreshing keeps what is
 * shown.
 */
const fetchRun = ({ workspaceId, runId }: RunRef) =>
  window.vellDesktop.workflows.getRun(workspaceId, runId).catch(() => null)

export function createRunViewer() {
  const guard = createStaleGuard()
  return createStore<RunViewer>((set, get) => ({
    ...LIST,
    async open(run) {
      const isWanted = guard.begin()
      set({ ...LIST, isLoading: true })
      const detail = await fetchRun(run)
      if (isWanted()) set({ detail, isLoading: false })
    },
    leave() {
      guard.begin()
      set(LIST)
    },
    select: (agent) => set({ agent }),
    async refresh(run) {
      const { detail } = get()
      if (!detail || runKey(detail) !== runKey(run)) return
      const isWanted = guard.begin()
      const fetched = await fetchRun(run)
      // Setting nothing for equal data keeps the state object itself, so subscribers are not woken
      // by each poll.
      if (!isWanted() || !fetched || isSameData(detail, fetched)) return
      const agents = keepUnchanged(detail.agents, fetched.agents, (_, index) => index)
      // Read again after the wait, because the user may have chosen another step or gone back
      // meanwhile.
      const selected = get().agent
      const sameId = agents.filter(({ id }) => id === selected?.id)
      // Ids may repeat, so the label decides among equal ones, then the first match. If the step
      // is gone, or none was chosen, this gives null.
      const agent = sameId.find(({ label }) => label === selected?.label) ?? sameId[0] ?? null
      set({ detail: { ...fetched, agents }, agent })
    },
    async follow() {
      const { detail, refresh } = get()
      if (detail && !isTerminalRun(detail.status)) await refresh(detail)
    },
  }))
}
