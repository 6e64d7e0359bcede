import type { AgentEngineKind, AgentEvent } from './agent'
import type { ActionResult, DialogResult } from './system'

export type TeamHookFailureAction = 'warn' | 'followup' | 'reopen' | 'reopen_followup'
export type TeamHookFollowupOwner = 'member' | 'lead' | 'none'

/** A field is present only when the user set it. */
export interface TeamSettings {
  style?: string
  autoClaim?: boolean
  rootDir?: string
  hooksEnabled?: boolean
  hooksDir?: string
  hooksTimeoutMs?: number
  hooksFailureAction?: TeamHookFailureAction
  hooksMaxReopensPerTask?: number
  hooksFollowupOwner?: TeamHookFollowupOwner
}

export interface TeamEnvSourceRow {
  key: string
  value: string
  source: 'app' | 'environment' | 'dotenv' | 'default'
}

export interface TeamStyleEntry {
  id: string
  custom: boolean
  path?: string
}

export interface TeamWorkspaceSummary {
  id: string
  dir: string
  leadName: string | null
  style: string | null
  updatedAt: string | null
  members: { name: string; role: string | null; status: string | null }[]
  tasksTotal: number
  hasHookPolicyOverride: boolean
}

export interface TeamSettingsReport {
  packageInstalled: boolean
  packageVersion: string | null
  agentDir: string
  teamsRoot: string
  hooksDir: string
  stylesDir: string
  settings: TeamSettings
  env: TeamEnvSourceRow[]
  styles: TeamStyleEntry[]
  teams: TeamWorkspaceSummary[]
  teamsTotal: number
}

export interface TeamPackageStatus {
  phase: 'installed' | 'missing' | 'installing' | 'upgrading' | 'error'
  installedVersion: string | null
  bundledVersion: string | null
  latestVersion: string | null
  updateAvailable: boolean
  extensionPath: string | null
  installPath: string
  repositoryUrl: string
  releaseUrl: string | null
  checkedAt: string | null
  error: string | null
}

export type TeamPackageActionResult =
  { ok: true; status: TeamPackageStatus } | { ok: false; detail: string; status: TeamPackageStatus }

export type TeamRoleThinkingLevel = 'off' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh'

export interface TeamRole {
  version: 1
  id: string
  name: string
  description: string
  promptFile: 'prompt.md'
  skills: string[]
  tools: string[]
  model: string | null
  thinking: TeamRoleThinkingLevel | null
  contextMode: 'fresh' | 'branch'
  workspaceMode: 'shared' | 'worktree'
  createdAt: string
  updatedAt: string
  ui: { showConfigFile: boolean }
}

export interface TeamIssue {
  code: string
  detail?: string
}

export interface TeamStoreProblem {
  dir: string
  code: string
}

export interface TeamRoleWithPrompt {
  role: TeamRole
  /** The text of its prompt file. */
  prompt: string
}

export interface TeamRolesReport {
  rolesRoot: string
  engine: AgentEngineKind
  roles: TeamRoleWithPrompt[]
  problems: TeamStoreProblem[]
  teamsExtensionPath: string | null
}

/** A save may say which stored version it replaces, null for none, and is refused when another is there. */
type Replacing<Request, Stored> = Request & { replaces?: Stored | null }
type SaveResult<Saved, Stored> = Saved | { changed: Stored | null }

export type TeamRoleSaveRequest = Replacing<TeamRoleWithPrompt, TeamRoleWithPrompt>
export type TeamRoleSaveResult = SaveResult<
  { role: TeamRole; report: TeamRolesReport },
  TeamRoleWithPrompt
>

export type TeamRoleImportReply = DialogResult<TeamRoleWithPrompt & { issues: TeamIssue[] }>
export type TeamRoleExportReply = DialogResult<{ path: string }>

export type TeamMemberPermission = 'readOnly' | 'edit' | 'trusted'

export interface TeamSquadMember {
  roleId: string
  permission: TeamMemberPermission
}

export interface TeamSquad {
  version: 1
  id: string
  name: string
  description: string
  style: string
  autoSummarize: boolean
  workspacePath: string
  members: TeamSquadMember[]
  createdAt: string
  updatedAt: string
}

/** A member as the team's configuration file has it, which the agents' teams extension reads. */
export interface TeamConfigMember {
  name: string
  role: 'lead' | 'worker'
  status: 'online' | 'offline'
  addedAt: string
  lastSeenAt?: string
  sessionFile?: string | null
  cwd?: string
  meta?: Record<string, unknown>
}

export interface TeamConfig {
  version: 1
  teamId: string
  taskListId: string
  leadName: string
  style?: string
  createdAt: string
  updatedAt: string
  members: TeamConfigMember[]
  /** What the extension keeps there. */
  [field: string]: unknown
}

export interface TeamSquadsReport {
  teamsRoot: string
  squadsRoot: string
  rolesRoot: string
  engine: AgentEngineKind
  squads: TeamSquad[]
  roles: TeamRole[]
  problems: TeamStoreProblem[]
  teamsExtensionPath: string | null
}

export type TeamSquadSaveRequest = Replacing<{ squad: TeamSquad }, TeamSquad>
export type TeamSquadSaveResult = SaveResult<
  { squad: TeamSquad; report: TeamSquadsReport },
  TeamSquad
>

export interface PromptLibraryRole {
  id: string
  name: string
  description: string
  emoji: string
  categoryId: string
  categoryName: string
}

export type PromptLibraryReply = ActionResult<{ roles: PromptLibraryRole[] }>
export type PromptLibraryImportReply = ActionResult<{ role: PromptLibraryRole; prompt: string }>

export interface TeamChainTask {
  id: string
  owner: string
  roleName: string
  subject: string
  status: 'pending' | 'in_progress' | 'completed'
}

export interface TeamChain {
  chainId: string
  tasks: TeamChainTask[]
}

export interface TeamMember {
  name: string
  roleId: string
  roleName: string
  status: 'starting' | 'running' | 'stopped' | 'error'
  /** In the middle of a turn. */
  isWorking: boolean
  pid: number | null
  sessionFile: string | null
  /** It changes a worktree of its own, and nothing in the team's folder. */
  hasWorktree?: true
  /** Why it works in the team's folder, and not in the worktree that its role asks for. */
  worktreeFailure?: string
}

export interface TeamSnapshot {
  runtimeId: string
  squadId: string
  squadName: string
  teamId: string
  teamDir: string
  style: string
  state: 'starting' | 'active'
  workspacePath: string
  startedAt: string
  members: TeamMember[]
  chain: TeamChain | null
  error: null
}

/** The running teams by their leader's runtime id. */
export type TeamActiveReport = Record<string, TeamSnapshot>

export type TeamStartErrorCode =
  | 'busy'
  | 'runtimeMissing'
  | 'sessionNotReady'
  | 'workspaceMissing'
  | 'squadMissing'
  | 'teamWorkspaceMissing'
  | 'rolesMissing'
  | 'teamsExtensionMissing'
  | 'spawnFailed'
  | 'unknown'

export type TeamStartResult =
  | { ok: true; report: TeamActiveReport }
  | { ok: false; code: TeamStartErrorCode; detail?: string; report: TeamActiveReport }

export interface TeamSessionTasks {
  runtimeId: string
  running: boolean
  squadName: string | null
  chain: TeamChain | null
}

export interface TeamMemberEvent {
  runtimeId: string
  memberName: string
  event: AgentEvent
}
