import type { SubagentStatus, SubagentTask } from '../../../shared/types/workflows'
import { applyQorSubagentList, applyVellSubagentList } from '../../model/tasks/tasks'
import { whileShown } from '../shown/questions'
import type { Slice } from '../store'

export interface SubagentsSlice {
  subagentTasks: SubagentTask[]
  /** The agent reports its subagents itself, so their tool calls make no rows. */
  subagentEventsSupported: boolean
  selectedSubagentTaskId: string | null
  selectSubagentTask: (taskId: string | null) => void
  setSubagentTaskStatus: (taskId: string, status: SubagentStatus) => void
  refreshSubagentTasks: () => Promise<void>
}

export const createSubagentsSlice: Slice<SubagentsSlice> = (set, get) => ({
  subagentTasks: [],
  subagentEventsSupported: false,
  selectedSubagentTaskId: null,
  selectSubagentTask: (selectedSubagentTaskId) => set({ selectedSubagentTaskId }),
  setSubagentTaskStatus: (taskId, status) =>
    set((state) => {
      const { subagentTasks } = state
      const index = subagentTasks.findIndex((task) => task.id === taskId && task.status !== status)
      const task = subagentTasks[index]
      if (!task) return state
      const { currentTool: _ended, ...rest } = task
      return { subagentTasks: subagentTasks.with(index, { ...rest, status }) }
    }),
  refreshSubagentTasks: async () => {
    const runtimeId = get().activeSessionRuntimeId
    if (!runtimeId) return
    const isShown = whileShown(get)
    try {
      const { supported, tasks } = await window.vellDesktop.subagents.list(runtimeId)
      if (!isShown()) return
      set(({ subagentTasks }) => ({
        subagentEventsSupported: supported,
        subagentTasks: supported
          ? applyQorSubagentList(subagentTasks, tasks)
          : applyVellSubagentList(subagentTasks, tasks),
      }))
    } catch {
      // The rows known before stay shown.
    }
  },
})
