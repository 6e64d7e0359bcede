import type { RepoRole } from './workspace'

export interface OpenPullRequest {
  number: number
  url: string
}

/** What an action is meant for. It is refused once something else is in front of the user. */
export interface GitTarget {
  workspaceId: string
  /** As the status named it. */
  folder: string
}

export interface GitConveyorStatus {
  /** The folder asked about; empty outside a repository. */
  folder: string
  branch: string | null
  head: string
  lastCommitMessage: string | null
  dirtyFiles: number
  dirtyTrackedFiles: number
  ahead: number
  behind: number
  hasUpstream: boolean
  pushRemote: string | null
  upstreamBranch: string | null
  baseBranch: string | null
  aheadOfBase: number | null
  pullRequestRepo: string | null
  openPullRequest: OpenPullRequest | null
}

/** Which changes a commit takes; without `paths` the whole tree. */
export interface CommitSelectionRequest {
  paths?: string[]
  newFiles?: string[]
}

export interface CommitOptions extends CommitSelectionRequest {
  message: string
}

export interface CommitMessageRequest extends CommitSelectionRequest {
  force: boolean
}

export interface CommitMessageSuggestion {
  message: string | null
  error: 'timed-out' | 'engine-unavailable' | 'generation-failed' | null
}

export type BranchChangeResult =
  { ok: true; status: GitConveyorStatus } | { ok: false; error: string }

export interface PullRequestOptions {
  title: string
  body: string
  base?: string
  draft?: boolean
}

export interface PullRequestResult {
  url: string | null
  output: string
}

export interface RepoSetMember {
  name: string
  sourcePath: string
  role: RepoRole
}

export interface RepoSet {
  id: string
  name: string
  members: RepoSetMember[]
  createdAt: number
  updatedAt: number
}

export interface RepoSetDraft {
  id?: string
  name: string
  members: RepoSetMember[]
}

export interface RepoFolder {
  path: string
  name: string
}

export interface LinkedTaskOptions {
  setId: string
  mode: 'isolated' | 'inPlace'
  name?: string
}

export interface LinkedRepoStatus {
  name: string
  role: RepoRole
  workPath: string
  branch: string | null
  exists: boolean
  focused: boolean
  changedFiles: number
  newFiles: string[]
  pullRequestUrl: string | null
  sourceWasDirty: boolean
}

export interface ShipRequest {
  message: string
  title: string
  body: string
  newFiles: Record<string, string[]>
  repos?: string[]
}

export type ShipStep = 'commit' | 'push' | 'pullRequest' | 'link'

export type RepoShipResult = { name: string; pullRequestUrl: string | null } & (
  | { outcome: 'shipped' | 'unchanged' | 'missing' }
  | { outcome: 'failed'; failedStep: ShipStep; error: string }
)

export interface ShipResult {
  repos: RepoShipResult[]
}
