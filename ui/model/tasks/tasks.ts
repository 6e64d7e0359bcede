import {
  asRecord,
  asText,
  normalizeSubagentStatus,
  qorTask,
  settled,
} from '../../../shared/agent/subagent-tasks'
import type { SubagentTask } from '../../../shared/types/workflows'
import { isSameData } from '../../../shared/values'
import { upsertSubagentTask } from './upsert'

// Each of these gives the very list back when the report says nothing to it.

export function applyQorLifecycle(tasks: SubagentTask[], payload: unknown): SubagentTask[] {
  const report = asRecord(payload)
  const id = asText(report?.id)
  const status = normalizeSubagentStatus(report?.status)
  if (!report || id === undefined || !status) return tasks
  const fields = { agent: asText(report.agent), label: asText(report.description), status }
  return upsertSubagentTask(tasks, qorTask(id, fields, undefined, taskWithId(tasks, id)))
}

export function applyQorProgress(tasks: SubagentTask[], payload: unknown): SubagentTask[] {
  const report = asRecord(payload)
  const progress = asRecord(report?.progress)
  const id = asText(progress?.id)
  if (!report || !progress || id === undefined) return tasks
  const existing = taskWithId(tasks, id)
  const isFinished = existing !== undefined && existing.status !== 'running'
  const status = isFinished
    ? existing.status
    : (normalizeSubagentStatus(progress.status) ?? 'running')
  const label = asText(progress.description) ?? (existing ? undefined : asText(report.task))
  const fields = { agent: asText(report.agent), label, status }
  return upsertSubagentTask(
    tasks,
    qorTask(id, fields, status === 'running' ? progress : undefined, existing),
  )
}

/** Merges the agent's own list; rows that it has finished stay as they are. */
export function applyQorSubagentList(
  tasks: SubagentTask[],
  listed: SubagentTask[],
): SubagentTask[] {
  // Rows made from tool calls, before the agent was known to report its subagents itself.
  const isStandIn = (task: SubagentTask) =>
    task.source === 'qor' && task.transcriptRef.kind === 'none'
  const kept = tasks.some(isStandIn) ? tasks.filter((task) => !isStandIn(task)) : tasks
  return listed.reduce((rows, task) => {
    const existing = taskWithId(rows, task.id)
    return existing && existing.status !== 'running' ? rows : upsertSubagentTask(rows, task)
  }, kept)
}

/** Takes the rows that main has kept; those known here to have finished stay as they are. */
export function applyVellSubagentList(
  tasks: SubagentTask[],
  listed: SubagentTask[],
): SubagentTask[] {
  if (listed.length === 0) return tasks
  const finished = tasks.filter(({ status }) => status !== 'running')
  const rows = [
    ...finished.filter(({ id }) => !taskWithId(listed, id)),
    ...listed.map((task) => taskWithId(finished, task.id) ?? task),
  ]
  return isSameData(rows, tasks) ? tasks : rows
}

/** Subagents end with the process of their agent. */
export function stopRunningSubagentTasks(tasks: SubagentTask[]): SubagentTask[] {
  if (countRunningSubagentTasks(tasks) === 0) return tasks
  return tasks.map((task) =>
    task.status === 'running' ? settled({ ...task, status: 'stopped' }) : task,
  )
}

const taskWithId = (tasks: SubagentTask[], id: string) => tasks.find((task) => task.id === id)

export function countRunningSubagentTasks(tasks: SubagentTask[]): number {
  return tasks.filter(({ status }) => status === 'running').length
}

export function summarizeSubagentTasks(tasks: SubagentTask[]): {
  running: number
  failed: number
  total: number
} {
  return {
    running: countRunningSubagentTasks(tasks),
    failed: tasks.filter(({ status }) => status === 'failed').length,
    total: tasks.length,
  }
}

/** The current turn's subagents, and those still running from before. */
export function stripSubagentTasks(
  tasks: SubagentTask[],
  knownAtTurnStart: ReadonlySet<string>,
): SubagentTask[] {
  return tasks.filter(({ id, status }) => status === 'running' || !knownAtTurnStart.has(id))
}
