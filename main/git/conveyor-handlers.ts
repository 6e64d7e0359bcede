import { isBusy } from '../../shared/agent/activity'
import type { Broadcast } from '../../shared/bridge/contract'
import { WHOLE_TREE_CHANGE } from '../../shared/file-changes'
import { t } from '../../shared/i18n'
import { pathsEqual } from '../../shared/paths'
import type {
  BranchChangeResult,
  BranchTarget,
  CommitMessageRequest,
  CommitOptions,
  CommitSelectionRequest,
  GitConveyorStatus,
  GitTarget,
  PullRequestOptions,
} from '../../shared/types/git'
import { isRecord } from '../../shared/values'
import {
  check,
  isOptionalBoolean,
  isOptionalString,
  isOptionalStringArray,
  isString,
} from '../base/arguments'
import { handle } from '../base/handle'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import {
  createLocalBranch,
  GitSwitchRefusal,
  listLocalBranches,
  switchLocalBranch,
} from './branches'
import { commitAll } from './commit'
import { generateCommitMessage } from './commit-message/generate'
import { commitMessageModel } from './commit-message/model'
import { CommitMessageSuggestions } from './commit-message/suggestions'
import { createPullRequest } from './pull-requests'
import { pushBranch } from './push'
import { findTrustRequest, readShownStatus } from './trust-request'
import { withWorkspaceRepositories } from './workspace-lock'

interface ConveyorHandlerDeps {
  workspaceManager: Pick<
    WorkspaceManager,
    | 'getActiveWorkspaceId'
    | 'getWorkspace'
    | 'getPanelRoot'
    | 'getActiveVellManager'
    | 'getSessionRuntimes'
  >
  broadcast: Broadcast
}

const hasSelection = (
  value: Record<string, unknown>,
): value is Record<string, unknown> & CommitSelectionRequest =>
  isOptionalStringArray(value.paths) &&
  isOptionalStringArray(value.newFiles) &&
  (value.newFiles === undefined || value.paths !== undefined)

function parseCommitMessageRequest(value: unknown): CommitMessageRequest {
  check(
    isRecord(value) && typeof value.force === 'boolean' && hasSelection(value),
    'force must be a boolean, paths an optional string array, and newFiles a string array with paths',
  )
  const { force, paths, newFiles } = value
  return { force, paths, newFiles }
}

function parseCommitOptions(value: unknown): CommitOptions {
  check(
    isRecord(value) && isString(value.message) && hasSelection(value),
    'Commit message must be a string, paths an optional string array, and newFiles a string array with paths',
  )
  const { message, paths, newFiles } = value
  return { message, ...(paths && { paths }), ...(newFiles && { newFiles }) }
}

function parsePullRequestOptions(value: unknown): PullRequestOptions {
  check(
    isRecord(value) &&
      isString(value.title) &&
      isString(value.body) &&
      isOptionalString(value.base) &&
      isOptionalBoolean(value.draft),
    'Pull request title, body, optional base branch, and optional draft flag are required',
  )
  const { title, body, base, draft } = value
  return { title, body, ...(base !== undefined && { base }), ...(draft !== undefined && { draft }) }
}

function checkTarget(target: GitTarget): void {
  check(
    isRecord(target) && isString(target.workspaceId) && isString(target.folder),
    'workspaceId and folder must be strings',
  )
}

function branchOf(target: BranchTarget): string {
  checkTarget(target)
  check(isString(target.branch), 'branch must be a string')
  return target.branch
}

/** An action begins in the folder that the panels show, and only if that is the one meant. */
export function registerGitConveyorHandlers({
  workspaceManager,
  broadcast,
}: ConveyorHandlerDeps): void {
  /** Of the workspace named, or else the active one. */
  const panelRoot = (workspaceId?: unknown): string => {
    const id = isString(workspaceId) ? workspaceId : workspaceManager.getActiveWorkspaceId()
    const folder = id && workspaceManager.getPanelRoot(id)
    if (!folder) throw new Error(t('errors.workspace.noneActive'))
    return folder
  }
  const isActive = (workspaceId: string) => workspaceManager.getActiveWorkspaceId() === workspaceId
  const folderOf = (target: GitTarget): string => {
    checkTarget(target)
    const folder = panelRoot()
    if (!isActive(target.workspaceId) || !pathsEqual(folder, target.folder)) {
      throw new GitSwitchRefusal(t('conveyor.errors.workspaceChanged'))
    }
    return folder
  }

  /** Of any workspace and any of its repositories, whichever is in front. */
  const ownFolderOf = ({ workspaceId, folder }: GitTarget): string => {
    const workspace = workspaceManager.getWorkspace(workspaceId)
    const linked = workspace?.kind === 'repoSet' ? workspace.linkedTask.repos : []
    const own = [workspace?.path, ...linked.map(({ workPath }) => workPath)].find(
      (path) => path && pathsEqual(path, folder),
    )
    if (!own) throw new Error(t('conveyor.errors.workspaceChanged'))
    return own
  }

  /** For what changes the repository. */
  const act = <Result>(target: GitTarget, work: (folder: string) => Promise<Result>) => {
    const folder = folderOf(target)
    return withWorkspaceRepositories(target.workspaceId, () => work(folder))
  }

  async function changeBranch(
    target: GitTarget,
    change: (cwd: string) => Promise<GitConveyorStatus>,
  ): Promise<BranchChangeResult> {
    try {
      const status = await act(target, change)
      if (isActive(target.workspaceId)) {
        broadcast('event:file-change', WHOLE_TREE_CHANGE)
      }
      return { ok: true, status }
    } catch (error) {
      if (error instanceof GitSwitchRefusal) return { ok: false, error: error.message }
      throw error
    }
  }

  handle('git:conveyor-status', (workspaceId) => readShownStatus(panelRoot(workspaceId)))
  handle('git:trust-request', (workspaceId) => findTrustRequest(panelRoot(workspaceId)))
  const suggestions = new CommitMessageSuggestions()
  handle('git:commit-message-generate', (target, request) => {
    const parsed = parseCommitMessageRequest(request)
    const folder = folderOf(target)
    // By the time the diff is read, another project's session may be in front.
    const manager = workspaceManager.getActiveVellManager()
    const generate = async (diff: string, signal: AbortSignal) =>
      generateCommitMessage(diff, await commitMessageModel(manager), signal)
    return suggestions.suggest(folder, generate, parsed)
  })
  handle('git:conveyor-commit', (target, options) => {
    const parsed = parseCommitOptions(options)
    const branch = branchOf(target)
    return act(target, (folder) => commitAll(folder, parsed, branch))
  })
  // It may follow a slow commit, during which the user has turned to something else.
  handle('git:conveyor-push', (target, destination) => {
    const branch = branchOf(target)
    check(isString(destination), 'destination must be a string')
    const folder = ownFolderOf(target)
    return withWorkspaceRepositories(target.workspaceId, () =>
      pushBranch(folder, { branch, destination }),
    )
  })
  handle('git:conveyor-create-pr', (target, options) => {
    const parsed = parsePullRequestOptions(options)
    const branch = branchOf(target)
    return act(target, (folder) => createPullRequest(folder, parsed, branch))
  })

  handle('git:local-branches', () => listLocalBranches(panelRoot()))
  handle('git:switch-branch', (target, branch) => {
    check(isString(branch), 'branch must be a string')
    return changeBranch(target, async (cwd) => {
      if (workspaceManager.getSessionRuntimes(target.workspaceId).some(isBusy))
        throw new GitSwitchRefusal(t('conveyor.branches.agentWorking'))
      return switchLocalBranch(cwd, branch)
    })
  })
  handle('git:create-branch', (target, name) => {
    check(isString(name), 'name must be a string')
    return changeBranch(target, (cwd) => createLocalBranch(cwd, name))
  })
}
