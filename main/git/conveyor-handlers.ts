import { isBusy } from '../../shared/agent-activity'
import type { Broadcast } from '../../shared/bridge/contract'
import { t } from '../../shared/i18n'
import { pathsEqual } from '../../shared/paths'
import type {
  BranchChangeResult,
  CommitOptions,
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
import { getGitConveyorStatus } from './conveyor-status'
import { createPullRequest } from './pull-requests'
import { pushBranch } from './push'

interface ConveyorHandlerDeps {
  workspaceManager: Pick<
    WorkspaceManager,
    'getActiveWorkspaceId' | 'getActivePanelRoot' | 'getSessionRuntimes'
  >
  broadcast: Broadcast
}

function parseCommitOptions(value: unknown): CommitOptions {
  check(
    isRecord(value) &&
      isString(value.message) &&
      isOptionalStringArray(value.paths) &&
      isOptionalStringArray(value.newFiles) &&
      (value.newFiles === undefined || value.paths !== undefined),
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
    const isMeant = isActive(target.workspaceId) && pathsEqual(folder, target.folder)
    check(isMeant, t('conveyor.errors.workspaceChanged'))
    return folder
  }

  async function changeBranch(
    workspaceId: string,
    change: (cwd: string) => Promise<GitConveyorStatus>,
  ): Promise<BranchChangeResult> {
    try {
      if (!isActive(workspaceId)) throw new GitSwitchRefusal(t('conveyor.errors.workspaceChanged'))
      const status = await change(activeCwd())
      if (isActive(workspaceId)) {
        broadcast('event:file-change', { changeType: 'change', relativePath: '.' })
      }
      return { ok: true, status }
    } catch (error) {
      if (error instanceof GitSwitchRefusal) return { ok: false, error: error.message }
      throw error
    }
  }

  handle('git:conveyor-status', () => getGitConveyorStatus(activeCwd()))
  handle('git:conveyor-commit', (target, options) => {
    const parsed = parseCommitOptions(options)
    return commitAll(folderOf(target), parsed)
  })
  handle('git:conveyor-push', (target) => pushBranch(folderOf(target)))
  handle('git:conveyor-create-pr', (target, options) => {
    const parsed = parsePullRequestOptions(options)
    return createPullRequest(folderOf(target), parsed)
  })

  handle('git:local-branches', () => listLocalBranches(activeCwd()))
  handle('git:switch-branch', (workspaceId, branch) => {
    check(isString(workspaceId) && isString(branch), 'workspaceId and branch must be strings')
    return changeBranch(workspaceId, async (cwd) => {
      if (workspaceManager.getSessionRuntimes(workspaceId).some(isBusy))
        throw new GitSwitchRefusal(t('conveyor.branches.agentWorking'))
      return switchLocalBranch(cwd, branch)
    })
  })
  handle('git:create-branch', (workspaceId, name) => {
    check(isString(workspaceId) && isString(name), 'workspaceId and name must be strings')
    return changeBranch(workspaceId, (cwd) => createLocalBranch(cwd, name))
  })
}
