import type { SubagentTask } from '../../../shared/types/workflows'
import { stripAnsi } from '../../chat/agent-message'

const STATUS_KEYS = ['subagent-slash', 'subagent-slash-text', 'subagents-edit']

export function summarizeSubagentTasks(tasks: SubagentTask[]) {
  const count = (wanted: SubagentTask['status']) =>
    tasks.filter(({ status }) => status === wanted).length
  return { running: count('running'), failed: count('failed'), total: tasks.length }
}

/** Those of the running turn: finished ones of earlier turns are old news. */
export const stripSubagentTasks = (
  tasks: SubagentTask[],
  knownAtTurnStart: ReadonlySet<string>,
): SubagentTask[] =>
  tasks.filter(({ id, status }) => status === 'running' || !knownAtTurnStart.has(id))

/** What some agents report of their subagents in place of tasks. */
export const subagentStatusLines = (statuses: Record<string, string>): string[] =>
  STATUS_KEYS.flatMap((key) => stripAnsi(statuses[key] ?? '') || [])
