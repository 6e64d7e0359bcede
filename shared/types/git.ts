import type { RepoRole } from './workspace'

export interface OpenPullRequest {
  number: number
  url: string
}

/** What an action is meant for. It is never done anywhere else. */
export interface GitTarget {
  workspaceId: string
  /** As the status named it. */
  folder: string
}

/** It is refused as well once another branch is checked out than the one that the user saw. */
export interface BranchTarget extends GitTarget {
  branch: string
}

/** Git would run a program that a repository names, and waits for the user to trust its folder. */
export interface TrustRequest {
  folder: string
  reason: string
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
  /** Why no more than the folder and the branch is known until the user trusts the workspace. */
  untrusted?: string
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
  /** Why its changes are not known. */
  problem?: { isUntrusted: boolean; text: string }
}

export interface ShipRequest {
  message: string
  title: string
  body: string
  newFiles: Record<string, string[]>
  /** By repository, as the user saw them. */
  branches?: Record<string, string>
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
