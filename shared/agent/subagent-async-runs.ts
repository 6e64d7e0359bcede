import type { SubagentTask } from '../types/workflows'
import { isSameData } from '../values'

const runIdOf = ({ transcriptRef }: SubagentTask) =>
  transcriptRef.kind === 'vell-async' ? transcriptRef.asyncId : undefined

/** The snapshot is the whole truth about the runs it names, and says nothing of others. */
export function replaceVellAsyncRuns(
  tasks: SubagentTask[],
  snapshot: SubagentTask[],
): SubagentTask[] {
  const runIds = new Set(snapshot.map(runIdOf))
  const reported = new Map(snapshot.map((task) => [task.id, task]))
  const known = new Set(tasks.map(({ id }) => id))
  const rows = [
    ...tasks.flatMap((task) => reported.get(task.id) ?? (runIds.has(runIdOf(task)) ? [] : task)),
    ...[...reported.values()].filter(({ id }) => !known.has(id)),
  ]
  return isSameData(rows, tasks) ? tasks : rows
}
