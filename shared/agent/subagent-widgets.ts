/*
 * Recognises widget events and reads the JSON carried in widget lines. For background runs, the
 * prefixed line is parsed and checked for its kind, each run's tree is flattened into nodes, and
 * each node becomes a task row. A run whose tree yields no nodes becomes a row itself. Lines that
 * do not parse, and runs without an id, are left out without throwing.
 */
import type { AgentEvent } from '../types/agent'
import type { SubagentTask } from '../types/workflows'
import { present } from '../values'
import {
  asCount,
  asRecord,
  asText,
  cutLabel,
  DEFAULT_SUBAGENT_AGENT,
  type Fields,
  normalizeSubagentStatus,
} from './subagent-tasks'

// The subagents extension speaks through widgets: one lists its background runs, one answers questions.

export const VELL_ASYNC_WIDGET_KEY = 'subagent-async'
export const VELL_INSPECT_WIDGET_KEY = 'subagent-inspect'
const VELL_ASYNC_WIDGET_PREFIX = 'VELL_SUBAGENT_ASYNC_JSON:'
const VELL_ASYNC_SNAPSHOT_KIND = 'vell-subagents.async-status-snapshot'
const MAX_SNAPSHOT_DEPTH = 8
const HOST_STEP_KIND = 'host-step'
const SUBAGENT_NODE_KIND = 'subagent'

export const setsWidget = (event: Partial<AgentEvent>, key: string): boolean =>
  event.type === 'extension_ui_request' && event.method === 'setWidget' && event.widgetKey === key

/** The JSON after the prefix in the first widget line that has it. */
export function prefixedJson(lines: unknown, prefix: string): unknown {
  if (!Array.isArray(lines)) return undefined
  // Only the first line with the prefix counts; if its JSON is broken, later lines are not tried.
  const line = lines.find((text) => typeof text === 'string' && text.startsWith(prefix))
  try {
    return line === undefined ? undefined : JSON.parse(line.slice(prefix.length))
  } catch {
    return undefined
  }
}

/** The extension's background runs, as its widget tells them; null without a snapshot. */
export function tasksFromVellAsyncWidget(lines: unknown): SubagentTask[] | null {
  const snapshot = asRecord(prefixedJson(lines, VELL_ASYNC_WIDGET_PREFIX))
  // Null and [] differ: null means that the lines hold no valid snapshot, while [] comes from a
  // snapshot that lists no usable runs.
  if (snapshot?.kind !== VELL_ASYNC_SNAPSHOT_KIND || !Array.isArray(snapshot.runs)) return null
  return snapshot.runs.flatMap((element) => {
    const run = asRecord(element)
    const asyncId = asText(run?.id)
    if (!run || asyncId === undefined) return []
    const leaves = snapshotLeaves(run)
    // Without a child id, the row's id is the run's id alone; rows for children are named
    // 'run:child'.
    if (leaves.length === 0) return [vellAsyncTask(asyncId, run)]
    const names = runAgentNames(run, leaves.length)
    return leaves.map((leaf, index) =>
      vellAsyncTask(asyncId, leaf, asText(leaf.id), names?.[index]),
    )
  })
}

/**
 * Lists the nodes below `node` that become rows, each parent before its descendants. The depth
 * limit stops the recursion: the run is depth 0 and depth 8 still reads its children, so rows
 * reach at most nine levels below the run.
 */
function snapshotLeaves(node: Fields, depth = 0): Fields[] {
  if (depth > MAX_SNAPSHOT_DEPTH || !Array.isArray(node.children)) return []
  return node.children.flatMap((element) => {
    const child = asRecord(element)
    // A host step is skipped together with everything beneath it.
    if (!child || child.kind === HOST_STEP_KIND) return []
    const below = snapshotLeaves(child, depth + 1)
    const isParent = Array.isArray(child.children) && child.children.length > 0
    // A node with no rows below it is a row itself. One with rows below is shown beside them only
    // if it is a subagent: a group holding subagent A, which holds subagent B, gives A and B but
    // not the group.
    const isRow = below.length === 0 || (child.kind === SUBAGENT_NODE_KIND && isParent)
    return isRow ? [child, ...below] : below
  })
}

/** A run's label lists its agents, unless it had to leave some out. */
function runAgentNames({ label }: Fields, count: number): string[] | undefined {
  // Names are matched to rows by position, so the counts must agree: 'scout, coder' fits two rows,
  // but 'scout, +2' fits none, because its last part is not a name.
  const names = asText(label)?.split(', ') ?? []
  const fit = names.length === count && names.every((name) => !name.startsWith('+'))
  return fit ? names : undefined
}

function vellAsyncTask(
  asyncId: string,
  node: Fields,
  childId?: string,
  agentName?: string,
): SubagentTask {
  const label = asText(node.label)
  const status = normalizeSubagentStatus(node.state) ?? 'running'
  const activity = asRecord(node.activity) ?? {}
  // With agent name 'coder' and label 'Fix tests', both are shown. Without an agent name, the
  // node's label takes the agent's place and the label stays empty, so that the same text does not
  // appear twice.
  return present<SubagentTask>({
    id: childId === undefined ? asyncId : `${asyncId}:${childId}`,
    source: 'vell-subagents',
    agent: cutLabel(agentName ?? label ?? DEFAULT_SUBAGENT_AGENT),
    label:
      agentName !== undefined && label !== undefined && label !== agentName ? cutLabel(label) : '',
    status,
    currentTool: status === 'running' ? asText(activity.currentTool) : undefined,
    toolCount: asCount(activity.toolCount),
    durationMs: durationOf(node),
    transcriptRef: { kind: 'vell-async', asyncId, ...(childId !== undefined && { childId }) },
  })
}

/**
 * Without an end time, the last update is used, so a run in progress has a duration too: 1000 to
 * 4500 gives 3500. An end before the start gives undefined, not a negative number.
 */
function durationOf({ startedAt, endedAt, updatedAt }: Fields): number | undefined {
  const start = asCount(startedAt)
  const end = asCount(endedAt) ?? asCount(updatedAt)
  return start === undefined || end === undefined || end < start ? undefined : end - start
}
