import type {
  WorkflowAgentStatus,
  WorkflowAgentSummary,
  WorkflowAgentTally,
  WorkflowRun,
  WorkflowRunStatus,
  WorkflowTokenUsage,
} from '../../../shared/types/workflows'
import { isRecord, present } from '../../../shared/values'
import { MAX_SHOWN_ENTRIES } from '../../../shared/workflows/run-rules'
import { isString } from '../../base/arguments'
import {
  boundedString,
  type Fields,
  flagValue,
  listValue,
  nameValue,
  numberValue,
  stringValue,
} from '../fields'
import type { WorkflowWorkspace } from '../projects/workflow-workspaces'

const MAX_PREVIEW_CHARS = 4000

const RUN_STATUSES: WorkflowRunStatus[] = [
  'pending',
  'running',
  'paused',
  'completed',
  'failed',
  'aborted',
]
const AGENT_STATUSES: WorkflowAgentStatus[] = ['queued', 'running', 'done', 'error', 'skipped']

const toStatus = (value: unknown) => RUN_STATUSES.find((one) => one === value) ?? 'unknown'
const toAgentStatus = (value: unknown) => AGENT_STATUSES.find((one) => one === value) ?? 'queued'

/** What a run's file says, whichever project it lies in. */
export type RunSummary = Omit<WorkflowRun, 'workspaceId' | 'workspaceName' | 'cwd'>

export const projectRun = (
  { id, name, path }: WorkflowWorkspace,
  summary: RunSummary,
): WorkflowRun => ({ workspaceId: id, workspaceName: name, cwd: path, ...summary })

/** Null for a record that is no run. */
export function summarizeRun(raw: Fields): RunSummary | null {
  const [runId, workflowName, startedAt, updatedAt] = [
    raw.runId,
    raw.workflowName,
    raw.startedAt,
    raw.updatedAt,
  ].map(nameValue)
  if (!runId || !workflowName || !startedAt || !updatedAt) return null
  const allPhases = listValue(raw.phases).filter(isString)
  const phases = allPhases.slice(0, MAX_SHOWN_ENTRIES).map((phase) => nameValue(phase) ?? '')
  const agents = listValue(raw.agents).filter(isAgentEntry)
  return {
    runId,
    workflowName,
    ...present({ sessionId: nameValue(raw.sessionId) }),
    status: toStatus(raw.status),
    ...present({
      pauseReason: boundedString(raw.pauseReason),
      resetHint: boundedString(raw.resetHint),
    }),
    phases,
    ...present({ currentPhase: nameValue(raw.currentPhase) }),
    agents: agents.slice(0, MAX_SHOWN_ENTRIES).map(summarizeAgent),
    startedAt,
    updatedAt,
    ...present({
      durationMs: numberValue(raw.durationMs),
      tokenUsage: toTokenUsage(raw.tokenUsage),
      morePhases: allPhases.length - phases.length || undefined,
      moreAgents: tally(agents.slice(MAX_SHOWN_ENTRIES), new Set(phases)),
    }),
  }
}

export type AgentEntry = Fields & { id: number; label: string }

export const isAgentEntry = (entry: unknown): entry is AgentEntry =>
  isRecord(entry) && Number.isFinite(entry.id) && stringValue(entry.label) !== undefined

export const summarizeAgent = (entry: AgentEntry): WorkflowAgentSummary => ({
  id: entry.id,
  ...present({ callId: nameValue(entry.callId) }),
  label: nameValue(entry.label)!,
  ...present({ phase: nameValue(entry.phase) }),
  status: toAgentStatus(entry.status),
  ...present({
    error: boundedString(entry.error),
    errorCode: nameValue(entry.errorCode),
    recoverable: flagValue(entry.recoverable),
  }),
  hasHistory: listValue(entry.history).length > 0,
  ...present({
    resultPreview: boundedString(entry.resultPreview, MAX_PREVIEW_CHARS),
    tokens: numberValue(entry.tokens),
    model: nameValue(entry.model),
    startedAt: nameValue(entry.startedAt),
    endedAt: nameValue(entry.endedAt),
    tokenUsage: toTokenUsage(entry.tokenUsage),
  }),
})

/** Told apart by the shown phases only, so that the tally has a limit too. */
function tally(agents: AgentEntry[], phases: Set<string>): WorkflowAgentTally[] | undefined {
  const groups = new Map<string, WorkflowAgentTally>()
  for (const agent of agents) {
    const status = toAgentStatus(agent.status)
    const named = nameValue(agent.phase)
    const phase = named && phases.has(named) ? named : undefined
    const key = `${status} ${phase ?? ''}`
    const group = groups.get(key) ?? { ...present({ phase }), status, count: 0 }
    group.count++
    groups.set(key, group)
  }
  return groups.size > 0 ? [...groups.values()] : undefined
}

function toTokenUsage(value: unknown): WorkflowTokenUsage | undefined {
  if (!isRecord(value)) return undefined
  const [input, output, total] = [value.input, value.output, value.total].map(numberValue)
  if (input === undefined || output === undefined || total === undefined) return undefined
  return {
    input,
    output,
    total,
    ...present({
      cost: numberValue(value.cost),
      cacheRead: numberValue(value.cacheRead),
      cacheWrite: numberValue(value.cacheWrite),
    }),
  }
}
