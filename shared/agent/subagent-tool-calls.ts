/*
 * Keeps the rows of subagent-launching tool calls in step with the events of those calls. For each
 * event, a call that only manages runs loses its rows; otherwise rows read from the call's details
 * are preferred, and a single row built from its arguments is the fallback. A row belongs to its
 * call through toolCallId, which is how later events find the rows of earlier ones. The task list
 * is handed in and returned, not stored, and it is not changed in place.
 */
import type { SubagentStatus, SubagentTask, TranscriptRef } from '../types/workflows'
import {
  asRecord,
  asText,
  cutLabel,
  DEFAULT_SUBAGENT_AGENT,
  type Fields,
  normalizeSubagentStatus,
  progressFields,
  settled,
} from './subagent-tasks'

/**
 * Names are compared exactly, so 'Task' is not taken for 'task'.
 */
const SUBAGENT_TOOL_NAMES = ['subagent', 'subagent_wait', 'task', 'hub']

export interface SubagentToolEvent {
  /**
   * Ties all rows of the call together, and is also the id of the row that is built from the
   * arguments alone.
   */
  toolCallId: string
  args: unknown
  details: unknown
  phase: 'start' | 'update' | 'end'
  isError: boolean
  source: SubagentTask['source']
}

export function isSubagentTool(toolName: string): boolean {
  return SUBAGENT_TOOL_NAMES.includes(toolName)
}

/** Follows a tool call that launches subagents; the very list comes back when nothing changes. */
export function applySubagentToolEvent(
  tasks: SubagentTask[],
  event: SubagentToolEvent,
): SubagentTask[] {
  const { toolCallId, phase, isError } = event
  // This check has to come first: the arguments of a management call would otherwise produce a
  // row. Replacing with [] also clears a row added before the details revealed the mode.
  if (isManagementCall(event)) return replaceToolCallTasks(tasks, toolCallId, [])
  const reported = tasksFromToolDetails(event)
  if (reported) {
    // An empty list still goes to replaceToolCallTasks, so that the row made at the start
    // disappears once another row shows the same run.
    const rows = isListedLaunch(tasks, reported, toolCallId) ? [] : reported
    return replaceToolCallTasks(tasks, toolCallId, rows)
  }
  // An update without usable details tells nothing new, so the rows from earlier events stay.
  if (phase === 'update') return tasks

  const own = tasks.filter((task) => task.toolCallId === toolCallId)
  // A call that fails as a whole has launched nothing.
  if (phase === 'end' && isError && own.every(({ id }) => id === toolCallId)) {
    // A row whose id is the call's own was built from the arguments. If a row such as 'c1:0'
    // exists, a subagent was reported, and the rows are kept and marked below instead. `every` is
    // also true for no rows, in which case the list comes back as it was.
    return replaceToolCallTasks(tasks, toolCallId, [])
  }
  const ended = isError ? 'failed' : 'done'
  // A start sets the call back to one running row. An end that finds no rows adds one that is
  // 'done' at once, since a failed end without rows has returned above.
  if (phase === 'start' || own.length === 0) {
    const row = argsTask(event, phase === 'start' ? 'running' : ended)
    return replaceToolCallTasks(tasks, toolCallId, [row])
  }
  // Only rows still running take the call's outcome: with isError, 'done' and 'running' become
  // 'done' and 'failed'. If none is running, the same list is returned.
  if (own.every(({ status }) => status !== 'running')) return tasks
  return tasks.map((task) =>
    task.toolCallId === toolCallId && task.status === 'running'
      ? settled({ ...task, status: ended })
      : task,
  )
}

/** It lists, awaits or controls runs that exist. */
function isManagementCall({ args, details }: SubagentToolEvent): boolean {
  // Any string as `action` counts, even a blank one, which is why this tests the type and does not
  // use asText.
  return typeof asRecord(args)?.action === 'string' || asRecord(details)?.mode === 'management'
}

/**
 * Null means that the details name no subagents, and sends the caller on to the arguments. An
 * array that is returned here has at least one row.
 */
function tasksFromToolDetails(event: SubagentToolEvent): SubagentTask[] | null {
  const details = asRecord(event.details)
  if (!details) return null
  const asyncId = asText(details.asyncId)
  if (event.source === 'vell-subagents' && asyncId !== undefined) {
    // The row is 'running' whatever the phase, so the end of the launching call does not mark the
    // background run as finished.
    return [{ ...argsTask(event, 'running'), transcriptRef: { kind: 'vell-async', asyncId } }]
  }
  const progress = asList(details.progress)
  const results = asList(details.results)
  // The two lists describe the same subagents by position, and the longer one sets the count: with
  // one progress entry and three results, rows two and three are built from their results.
  const length = Math.max(progress.length, results.length)
  if (length === 0) return null
  return Array.from({ length }, (_, index) => {
    const result = asRecord(results[index]) ?? {}
    // The entry in the progress list wins; a result may carry its own progress instead. The empty
    // record lets the field lookups below run without checks.
    const entry = asRecord(progress[index]) ?? asRecord(result.progress) ?? {}
    return detailsTask(event, index, entry, result)
  })
}

const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

function detailsTask(
  event: SubagentToolEvent,
  index: number,
  entry: Fields,
  result: Fields,
): SubagentTask {
  const reported =
    normalizeSubagentStatus(entry.status) ?? normalizeSubagentStatus(result.status) ?? 'running'
  // Once the call is over, no row may go on running. A subagent with a final status of its own
  // keeps it, even when the call as a whole failed.
  const isOver = event.phase === 'end' && reported === 'running'
  const label = asText(entry.description) ?? asText(entry.task) ?? asText(result.task)
  // Without an id of its own, a subagent is named by its position, such as 'c1:0', so it keeps
  // that id across events only while its place in the lists stays the same.
  return settled({
    id: asText(entry.id) ?? `${event.toolCallId}:${index}`,
    source: event.source,
    agent: asText(entry.agent) ?? asText(result.agent) ?? subagentAgentName(event.args),
    label: cutLabel(label ?? subagentTaskText(event.args)),
    status: isOver ? (event.isError ? 'failed' : 'done') : reported,
    ...progressFields(entry),
    toolCallId: event.toolCallId,
    transcriptRef: toolRowRef(event.source, asText(result.sessionFile)),
  })
}

/**
 * The row's id equals its toolCallId; applySubagentToolEvent and isListedLaunch both recognise it
 * by that.
 */
function argsTask(event: SubagentToolEvent, status: SubagentStatus): SubagentTask {
  return {
    id: event.toolCallId,
    source: event.source,
    agent: subagentAgentName(event.args),
    label: cutLabel(subagentTaskText(event.args)),
    status,
    toolCallId: event.toolCallId,
    transcriptRef: toolRowRef(event.source),
  }
}

/**
 * The order is the precedence: for { name: 'a', agent: 'b' } the agent is 'b'.
 */
const AGENT_KEYS = ['agent', 'agentType', 'subagent_type', 'name', 'type']
const TASK_KEYS = ['task', 'prompt', 'description', 'instructions', 'message']

const subagentAgentName = (args: unknown) => firstText(args, AGENT_KEYS) ?? DEFAULT_SUBAGENT_AGENT
const subagentTaskText = (args: unknown) => firstText(args, TASK_KEYS) ?? ''

function firstText(args: unknown, keys: string[]): string | undefined {
  const fields = asRecord(args) ?? {}
  // A key with blank or non-text content is passed over, and the next key is tried.
  return keys.map((key) => asText(fields[key])).find((text) => text !== undefined)
}

function toolRowRef(source: SubagentTask['source'], sessionFile?: string): TranscriptRef {
  if (source === 'qor') return { kind: 'none' }
  return { kind: 'vell-foreground', ...(sessionFile !== undefined && { sessionFile }) }
}

/** A background run that the extension's widget or another call shows already. */
function isListedLaunch(tasks: SubagentTask[], rows: SubagentTask[], toolCallId: string): boolean {
  const ref = rows[0]?.transcriptRef
  // The other row may come from the widget, which sets no toolCallId, or from another call. Rows
  // of the same call are left out of the comparison, or a repeated event would find its own
  // earlier row and remove it.
  return (
    rows.length === 1 &&
    rows[0]!.id === toolCallId &&
    ref?.kind === 'vell-async' &&
    tasks.some(
      (task) =>
        task.toolCallId !== toolCallId &&
        task.transcriptRef.kind === 'vell-async' &&
        task.transcriptRef.asyncId === ref.asyncId,
    )
  )
}

/** The new rows stand where the call's first one stood. */
function replaceToolCallTasks(
  tasks: SubagentTask[],
  toolCallId: string,
  rows: SubagentTask[],
): SubagentTask[] {
  // For the list [a, c1:0, b, c1:1], new rows [x] of call c1 give [a, x, b]: the place of the
  // first is kept and the later ones are removed. A call without rows so far is appended.
  const first = tasks.findIndex((task) => task.toolCallId === toolCallId)
  if (first < 0) return rows.length > 0 ? [...tasks, ...rows] : tasks
  const rest = tasks.slice(first).filter((task) => task.toolCallId !== toolCallId)
  return [...tasks.slice(0, first), ...rows, ...rest]
}
