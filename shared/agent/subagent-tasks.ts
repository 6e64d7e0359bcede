/*
 * Turns loosely shaped subagent reports into SubagentTask rows. The small readers give undefined
 * or null for whatever does not fit, so that callers can chain fallbacks with `??` instead of
 * checking shapes. For an agent's list of subagents, each element goes through those readers, then
 * through qorTask, which lays label, status and progress over an existing row if there is one, and
 * last through settled. No state is kept here, and the rows and reports passed in are not changed.
 */
import { cutText } from '../text/cut-text'
import type { SubagentStatus, SubagentTask, TranscriptRef } from '../types/workflows'
import { isRecord, present } from '../values'

// Agents report their subagents loosely; both processes read those reports by the same rules.

export type Fields = Record<string, unknown>

export const DEFAULT_SUBAGENT_AGENT = 'subagent'
const MAX_LABEL_CHARS = 160
const RECENT_OUTPUT_LINES = 5

/**
 * The keys are typed unknown so that a raw report value can be looked up unchecked. The match is
 * exact: 'Done' or ' done' is not found. 'paused' counts as running and 'partial' as failed.
 */
const STATUS_BY_WORD = new Map<unknown, SubagentStatus>([
  ...['started', 'pending', 'queued', 'starting', 'running', 'paused', 'detached', 'active'].map(
    (word) => [word, 'running'] as const,
  ),
  ...['completed', 'complete', 'done'].map((word) => [word, 'done'] as const),
  ...['failed', 'error', 'partial', 'rejected'].map((word) => [word, 'failed'] as const),
  ...['aborted', 'stopped'].map((word) => [word, 'stopped'] as const),
])

/**
 * Null stands for a word that is not in the map; the callers then try another field or settle on
 * 'running'.
 */
export function normalizeSubagentStatus(value: unknown): SubagentStatus | null {
  return STATUS_BY_WORD.get(value) ?? null
}

export function asRecord(value: unknown): Fields | undefined {
  return isRecord(value) ? value : undefined
}

/**
 * Blank text counts as absent, but text that passes is not trimmed: ' a ' keeps its spaces.
 */
export function asText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' ? value : undefined
}

/**
 * Zero is a valid count and is kept; NaN, Infinity, -1 and the string '5' all become undefined.
 */
export function asCount(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined
}

export const cutLabel = (text: string): string => cutText(text, MAX_LABEL_CHARS)

type ProgressFields = Pick<
  SubagentTask,
  'currentTool' | 'toolCount' | 'tokens' | 'durationMs' | 'recentOutput'
>

/** Only what the report holds is set, so that laying it over a row keeps the rest. */
export function progressFields(progress: Fields): ProgressFields {
  // Filtering comes before slicing, so other values do not use up places: of seven strings and two
  // numbers, the last five strings remain.
  const output = Array.isArray(progress.recentOutput)
    ? progress.recentOutput.filter((line) => typeof line === 'string').slice(-RECENT_OUTPUT_LINES)
    : []
  // An empty output is passed as undefined, not as [], so that a report without lines does not
  // wipe the lines a row already shows.
  return present({
    currentTool: currentToolOf(progress),
    toolCount: asCount(progress.toolCount),
    tokens: asCount(progress.tokens),
    durationMs: asCount(progress.durationMs),
    recentOutput: output.length > 0 ? output : undefined,
  })
}

/**
 * An explicit `currentTool` wins over `tool`, and both win over the last entry of `recentTools`,
 * which may be a string or a record: { tool: 'read', recentTools: ['bash'] } gives 'read'.
 */
function currentToolOf({ currentTool, tool, recentTools }: Fields): string | undefined {
  const last = Array.isArray(recentTools) ? recentTools.at(-1) : undefined
  const record = asRecord(last)
  return (
    asText(currentTool) ??
    asText(tool) ??
    (record ? (asText(record.name) ?? asText(record.tool)) : asText(last))
  )
}

/** A row that no longer runs names no current tool. */
export function settled(task: SubagentTask): SubagentTask {
  // With nothing to remove, the same object comes back; otherwise a copy without the key is made,
  // and the row passed in stays as it was.
  if (task.status === 'running' || task.currentTool === undefined) return task
  const { currentTool: _ended, ...rest } = task
  return rest
}

/**
 * Builds a new row or brings `existing` up to date. Agent and label fall back to the existing row
 * when undefined, but the status must be given each time. Keys of `existing` that are not set
 * here, such as toolCallId, survive.
 */
export function qorTask(
  id: string,
  fields: { agent?: string; label?: string; status: SubagentStatus },
  progress?: Fields,
  existing?: SubagentTask,
): SubagentTask {
  const transcriptRef: TranscriptRef = { kind: 'qor', subagentId: id }
  // The order of the spreads matters: `existing` comes first so that newer values win, and settled
  // runs last because the current tool may come from either `existing` or `progress`.
  return settled({
    ...existing,
    id,
    source: 'qor',
    agent: fields.agent ?? existing?.agent ?? DEFAULT_SUBAGENT_AGENT,
    label: fields.label === undefined ? (existing?.label ?? '') : cutLabel(fields.label),
    status: fields.status,
    ...(progress && progressFields(progress)),
    transcriptRef,
  })
}

/** The rows in the answer to "get_subagents". */
export function tasksFromQorSubagents(data: unknown): SubagentTask[] {
  const subagents = asRecord(data)?.subagents
  if (!Array.isArray(subagents)) return []
  return subagents.flatMap((element) => {
    const subagent = asRecord(element)
    const id = asText(subagent?.id)
    // The id is both the row's key and the reference to its transcript, so an element without one
    // is dropped.
    if (!subagent || id === undefined) return []
    const fields = {
      agent: asText(subagent.agent),
      label: asText(subagent.description) ?? asText(subagent.task),
      status: normalizeSubagentStatus(subagent.status) ?? 'running',
    }
    return [qorTask(id, fields, asRecord(subagent.progress))]
  })
}
