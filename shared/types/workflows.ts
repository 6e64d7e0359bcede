import type { AgentMessage } from './agent'

export type WorkflowRunStatus =
  'pending' | 'running' | 'paused' | 'completed' | 'failed' | 'aborted' | 'unknown'

export type WorkflowAgentStatus = 'queued' | 'running' | 'done' | 'error' | 'skipped'

export interface WorkflowTokenUsage {
  input: number
  output: number
  total: number
  cost?: number
  cacheRead?: number
  cacheWrite?: number
}

export interface WorkflowHistoryEntry {
  role: string
  kind: string
  text: string
  id?: string
  timestamp?: string
  toolName?: string
  path?: string
  diff?: string
  isError?: boolean
  /** How many characters of text and diff are beyond the limit. */
  moreChars?: number
}

export interface WorkflowTranscript {
  history: WorkflowHistoryEntry[]
  /** How many entries the limits leave out, before and after those of the history. */
  earlierEntries?: number
  laterEntries?: number
}

export interface WorkflowAgentSummary {
  id: number
  callId?: string
  label: string
  phase?: string
  status: WorkflowAgentStatus
  error?: string
  errorCode?: string
  recoverable?: boolean
  hasHistory: boolean
  resultPreview?: string
  tokens?: number
  model?: string
  startedAt?: string
  endedAt?: string
  tokenUsage?: WorkflowTokenUsage
}

export interface WorkflowAgentDetail extends WorkflowAgentSummary, WorkflowTranscript {
  prompt?: string
  resultText?: string
  transcriptSource: 'persisted-session' | 'run-history' | 'none'
  transcriptComplete: boolean
}

/** So many agents of one phase have this status. */
export interface WorkflowAgentTally {
  phase?: string
  status: WorkflowAgentStatus
  count: number
}

export interface WorkflowRun {
  workspaceId: string
  workspaceName: string
  cwd: string
  runId: string
  workflowName: string
  sessionId?: string
  status: WorkflowRunStatus
  pauseReason?: string
  resetHint?: string
  phases: string[]
  currentPhase?: string
  agents: WorkflowAgentSummary[]
  startedAt: string
  updatedAt: string
  durationMs?: number
  tokenUsage?: WorkflowTokenUsage
  /** How many phases are beyond the limit of `phases`. */
  morePhases?: number
  /** The agents beyond the limit of `agents`, which are only counted. */
  moreAgents?: WorkflowAgentTally[]
}

export interface WorkflowRunDetail extends Omit<WorkflowRun, 'agents'> {
  script?: string
  argsText?: string
  resultText?: string
  logs: string[]
  agents: WorkflowAgentDetail[]
}

export type WorkflowAction = 'stop' | 'resume'

export type WorkflowControlFailure =
  | 'no-vell'
  | 'status-not-permitted'
  | 'vell-not-running'
  | 'session-closed'
  | 'workspace-untrusted'
  | 'extension-missing'
  | 'timeout'
  | 'dispatch-failed'

export type WorkflowControlResult = { action: WorkflowAction; runId: string } & (
  | { ok: true; dispatched: true }
  | { ok: false; reason: WorkflowControlFailure }
)

export type SubagentStatus = 'running' | 'done' | 'failed' | 'stopped'

export type TranscriptRef =
  | { kind: 'qor'; subagentId: string }
  | { kind: 'vell-async'; asyncId: string; childId?: string }
  | { kind: 'vell-foreground'; sessionFile?: string }
  | { kind: 'none' }

export interface SubagentTask {
  id: string
  source: 'qor' | 'vell-subagents'
  agent: string
  label: string
  status: SubagentStatus
  currentTool?: string
  toolCount?: number
  tokens?: number
  durationMs?: number
  recentOutput?: string[]
  toolCallId?: string
  transcriptRef: TranscriptRef
}

export interface SubagentList {
  /** Whether the agent itself gave this list; else it holds what we kept of the agent's reports. */
  supported: boolean
  tasks: SubagentTask[]
}

export interface InspectTranscriptLine {
  role: string
  kind: 'text' | 'toolCall' | 'toolResult'
  text: string
  name?: string
  isError?: true
}

export type TranscriptErrorCode = 'unavailable' | 'not-found' | 'failed' | 'timeout'

export type TranscriptFetchResult =
  | { kind: 'messages'; messages: AgentMessage[]; nextCursor: number; reset: boolean }
  | {
      kind: 'lines'
      lines: InspectTranscriptLine[]
      finalOutput?: string
      status?: SubagentStatus
    }
  | { kind: 'error'; code: TranscriptErrorCode }
