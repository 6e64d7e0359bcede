import type { SubagentTask } from '../../../shared/types/workflows'

/** Rows keep the order in which their ids first appeared. */
export function upsertSubagentTask(tasks: SubagentTask[], task: SubagentTask): SubagentTask[] {
  const index = tasks.findIndex(({ id }) => id === task.id)
  return index < 0 ? [...tasks, task] : tasks.with(index, task)
}
