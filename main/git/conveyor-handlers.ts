import { isBusy } from '../../shared/agent/activity'
import type { Broadcast } from '../../shared/bridge/contract'
import { WHOLE_TREE_CHANGE } from '../../shared/file-changes'
import { t } from '../../shared/i18n'
import { pathsEqual } from '../../shared/paths'
import type {
  BranchChangeResult,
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
import { getGitConveyorStatus } from './conveyor-status'
import { createPullRequest } from './pull-requests'
import { pushBranch } from './push'
import { withWorkspaceRepositories } from './workspace-lock'

interface ConveyorHandlerDeps {
  workspaceManager: Pick<
    WorkspaceManager,
    'getActiveWorkspaceId' | 'getActivePanelRoot' | 'getActiveVellManager' | 'getSessionRuntimes'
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

/** Everything happens in the folder that the panels show, and only if that is the one meant. */
export function registerGitConveyorHandlers({
  workspaceManager,
  broadcast,
}: ConveyorHandlerDeps): void {
  const activeCwd = (): string => {
    const folder = workspaceManager.getActivePanelRoot()
    if (!folder) throw new Error(t('errors.workspace.noneActive'))
    return folder
  }
  const isActive = (workspaceId: string) => workspaceManager.getActiveWorkspaceId() === workspaceId
  const folderOf = (target: GitTarget): string => {
    check(
      isRecord(target) && isString(target.workspaceId) && isString(target.folder),
      'workspaceId and folder must be strings',
    )
    const folder = activeCwd()
    if (!isActive(target.workspaceId) || !pathsEqual(folder, target.folder)) {
      throw new GitSwitchRefusal(t('conveyor.errors.workspaceChanged'))
    }
    return folder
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

  handle('git:conveyor-status', () => getGitConveyorStatus(activeCwd()))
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
    return act(target, (folder) => commitAll(folder, parsed))
  })
  handle('git:conveyor-push', (target) => act(target, pushBranch))
  handle('git:conveyor-create-pr', (target, options) => {
    const parsed = parsePullRequestOptions(options)
    return act(target, (folder) => createPullRequest(folder, parsed))
  })

  handle('git:local-branches', () => listLocalBranches(activeCwd()))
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
