import { existsSync } from 'node:fs'
import type { GitConveyorStatus } from '../../shared/types/git'
import { withoutCredentials } from '../base/without-credentials'
import { type BranchRoute, readBranchRoute } from './branch-route'
import { readCheckoutState } from './checkout-state'
import { readPublication } from './publication'
import { findOpenPullRequest } from './pull-requests'
import { unlessUntrusted } from './repository-trust'
import { gitValue, isGitUnavailableError, isMissingRepositoryError } from './run-git'

export const NOT_A_REPOSITORY_STATUS: GitConveyorStatus = Object.freeze({
  folder: '',
  branch: null,
  head: '',
  lastCommitMessage: null,
  dirtyFiles: 0,
  dirtyTrackedFiles: 0,
  ahead: 0,
  behind: 0,
  hasUpstream: false,
  pushRemote: null,
  upstreamBranch: null,
  baseBranch: null,
  aheadOfBase: null,
  pullRequestRepo: null,
  openPullRequest: null,
})

/** A folder outside any repository, or an existing one on a machine without git. */
export const hasNoRepository = (cwd: string, error: unknown): boolean =>
  isMissingRepositoryError(error) || (isGitUnavailableError(error) && existsSync(cwd))

export async function countAheadOfBase(
  cwd: string,
  { baseRemote, baseBranch }: Pick<BranchRoute, 'baseRemote' | 'baseBranch'>,
): Promise<number | null> {
  if (!baseRemote || !baseBranch) return null
  const range = `refs/remotes/${baseRemote}/${baseBranch}..HEAD`
  return gitValue(['rev-list', '--count', range, '--'], cwd).then(Number, unlessUntrusted(null))
}

/**
 * What every view of the way from changed files to a pull request asks first. Who acts on the pull
 * request wants to know what is true now.
 */
export async function getGitConveyorStatus(
  cwd: string,
  { isFresh = false } = {},
): Promise<GitConveyorStatus> {
  try {
    return await readStatus(cwd, isFresh)
  } catch (error) {
    if (hasNoRepository(cwd, error)) return NOT_A_REPOSITORY_STATUS
    throw error
  }
}

async function readStatus(cwd: string, isFresh: boolean): Promise<GitConveyorStatus> {
  const state = await readCheckoutState(cwd)
  const { branch, head, dirtyFiles, dirtyTrackedFiles } = state
  const route = await readBranchRoute(cwd, branch)
  const { hasUpstream, ahead, behind } = await readPublication(cwd, state, route)
  const { baseBranch, pullRequestRepo } = route
  const mayHavePullRequest = hasUpstream && pullRequestRepo && branch && branch !== baseBranch
  const [lastCommitMessage, aheadOfBase, openPullRequest] = await Promise.all([
    head
      ? gitValue(['log', '-1', '--no-show-signature', '--pretty=%s'], cwd).catch(
          unlessUntrusted(''),
        )
      : '',
    head ? countAheadOfBase(cwd, route) : null,
    mayHavePullRequest ? findOpenPullRequest(cwd, route, isFresh) : null,
  ])
  return {
    folder: cwd,
    branch,
    head,
    lastCommitMessage: lastCommitMessage || null,
    dirtyFiles,
    dirtyTrackedFiles,
    ahead,
    behind,
    hasUpstream,
    pushRemote: route.pushRemote && withoutCredentials(route.pushRemote),
    upstreamBranch: route.pushTarget?.branch ?? null,
    baseBranch,
    aheadOfBase,
    pullRequestRepo,
    openPullRequest,
  }
}
