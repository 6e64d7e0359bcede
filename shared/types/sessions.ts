import type { AgentEngineKind, AgentMessage } from './agent'

export interface LaunchTaskOptions {
  workspaceId: string
  prompt: string
}

export type SessionContentState = 'empty' | 'non-empty' | 'unknown'

export interface SessionListEntry {
  path: string
  sessionId: string
  vellSessionId?: string
  engine: AgentEngineKind
  name: string | null
  preview: string | null
  contentState: SessionContentState
  lastModified: number
  projectPath: string
  projectName: string
}

export interface SessionDeleteResult {
  ok: boolean
  method: 'trash' | 'unlink'
  error?: string
  replacementSessionPath: string | null
}

export interface SessionHistoryPage {
  messages: AgentMessage[]
  total: number
  page: number
  pageSize: number
  totalPages: number
}

export interface ForkPoint {
  entryId: string
  text: string
}

export interface SessionLineageRecord {
  sessionId: string
  path: string
  name: string | null
  preview: string | null
  parentPath: string | null
  /** The folder that its agent worked in. */
  cwd: string | null
}

/** When each archived session was archived, by session id. */
export type ArchivedSessionMap = Record<string, number>

export type SessionTagMap = Record<string, string[]>

/** The one automatic tag of a session, by session id. */
export type AutoTagMap = Record<string, string>

export interface AutoTagCandidate {
  sessionId: string
  path: string
}

export interface Note {
  id: string
  title: string
  body: string
  tags: string[]
  /** "global" or a workspace id. */
  scope: string
  createdAt: number
  updatedAt: number
}

export type NoteInput = Pick<Note, 'title' | 'body' | 'scope' | 'tags'>

export interface TokenUsage {
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
}

export interface ModelTokenUsage extends TokenUsage {
  model: string
  name: string | null
}

export interface ActivityDay {
  date: string
  messages: number
  tokens: number
  tokensByModel: Record<string, number>
}

export interface ActivityRangeSummary {
  sessions: number
  messages: number
  totalTokens: number
  activeDays: number
  currentStreak: number
  longestStreak: number
  peakHour: number | null
  models: ModelTokenUsage[]
}

export type ActivityRangeKey = '7' | '30' | '90' | '180' | '365'

export interface ActivityStats {
  days: ActivityDay[]
  ranges: Record<ActivityRangeKey, ActivityRangeSummary>
}
