import type { VellStatus } from './agent'
import type { PermissionMode } from './permissions'

export type LinkedTaskMode = 'isolated' | 'inPlace'
export type RepoRole = 'main' | 'linked'

export interface LinkedTaskRepo {
  name: string
  role: RepoRole
  sourcePath: string
  repoRoot: string
  workPath: string
  branch: string | null
  baseRef?: string
  managed: boolean
  sourceWasDirty?: true
}

export interface LinkedTask {
  setId: string
  setName: string
  mode: LinkedTaskMode
  repos: LinkedTaskRepo[]
}

interface WorkspaceBase {
  id: string
  name: string
  path: string
  createdAt: number
  lastActiveAt: number
  color: string
  /** Kept by a task that works in the folder of a project: the other sessions there are the project's. */
  sessions?: string[]
}

export interface FolderWorkspace extends WorkspaceBase {
  kind: 'folder'
}

export interface WorktreeWorkspace extends WorkspaceBase {
  kind: 'worktree'
  repoRoot: string
  /** The folder of the project that it was made from. */
  sourcePath?: string
  branch?: string
  baseRef?: string
  sourceWasDirty?: boolean
  /** We made the worktree and remove it with the tab; an adopted one is kept. */
  managed?: boolean
  taskPrompt?: string
}

export interface LinkedTaskWorkspace extends WorkspaceBase {
  kind: 'repoSet'
  linkedTask: LinkedTask
}

export type Workspace = FolderWorkspace | WorktreeWorkspace | LinkedTaskWorkspace

export interface WorkspaceRemoveResult {
  worktreeRemoved?: boolean
  preservedWorktreePaths?: string[]
}

export interface CreateTabOptions {
  name?: string
  sourceWorkspaceId?: string
  forkSessionPath?: string
  taskPrompt?: string
  startVell?: boolean
}

export type SessionRuntimeActivity = 'working' | 'needs-approval' | 'completed' | 'failed'

/** An open session tab together with its agent process. */
export interface SessionRuntimeInfo extends VellStatus {
  runtimeId: string
  workspaceId: string
  sessionPath: string | null
  sessionId: string | null
  activity: SessionRuntimeActivity | null
  /** When the turn began that it works on, or worked on last. */
  workingSince?: number
  /** Its agent works on a command outside a turn, such as a compaction. */
  owesAnswer?: boolean
  /** Its agent was stopped or died in the middle of its work, and no turn has begun since. */
  wasCutShort?: true
  /** What its agent was started with, and keeps until it is restarted. */
  permissionMode?: PermissionMode
  active: boolean
  promptRefusal?: string
  /** A launched task that no run took up, on its way back to the user; told once. */
  returnedTask?: string
  closed?: true
}

export interface SessionRuntimeCloseResult {
  runtimeId: string
  workspaceId: string
  sessionPath: string | null
  replacementSessionPath: string | null
  empty: boolean
  appCreated: boolean
  deleted: boolean
}

export interface WorkspaceActivity {
  state: SessionRuntimeActivity
  since: number
}

/** By workspace id; a workspace at rest is absent. */
export type WorkspaceActivityMap = Record<string, WorkspaceActivity>

/** What a click on a notification asks the page to open. */
export interface WorkspaceActivationIntent {
  workspaceId: string
  sessionPath?: string
  runtimeId?: string
}
