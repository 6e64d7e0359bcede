import { existsSync } from 'node:fs'
import { pushDestination } from '../../../shared/git/push-destination'
import { t } from '../../../shared/i18n'
import type {
  GitConveyorStatus,
  RepoShipResult,
  ShipRequest,
  ShipResult,
  ShipStep,
} from '../../../shared/types/git'
import type { LinkedTaskRepo } from '../../../shared/types/workspace'
import { messageOf } from '../../../shared/values'
import { askBaseBranches } from '../base-branches'
import { listChangedPaths } from '../changed-paths'
import { assertSeenBranch } from '../checkout-state'
import { commitAll } from '../commit'
import { getGitConveyorStatus } from '../conveyor-status'
import { createPullRequest } from '../pull-requests'
import { pushBranch } from '../push'
import { type LinkedPullRequest, linkPullRequests } from './linked-pull-requests'

function hasCommitsToShip(
  { aheadOfBase, head, hasUpstream, ahead }: GitConveyorStatus,
  { baseRef }: LinkedTaskRepo,
  hasActed: boolean,
): boolean {
  if (aheadOfBase !== null) return aheadOfBase > 0
  if (hasActed) return true
  return baseRef ? head !== baseRef : hasUpstream && ahead > 0
}

/** Fails where a push would land on a branch that others may share. */
function refuseSharedBranch(
  branch: string,
  status: GitConveyorStatus,
  shared: readonly string[],
): void {
  const { upstreamBranch } = status
  // A branch of another name may be set up to be pushed there.
  const target = [branch, upstreamBranch ?? branch].find((name) => shared.includes(name))
  if (target) throw new Error(t('repoSets.ship.errors.onBaseBranch', { branch: target }))
  if (upstreamBranch !== null && upstreamBranch !== branch) {
    const upstream = pushDestination(status)
    throw new Error(t('repoSets.ship.errors.tracksOtherBranch', { branch, upstream }))
  }
}

/** The changes of known files, and those new files that the user has chosen and that are still new. */
async function selectNewFiles(cwd: string, { newFiles }: ShipRequest, name: string) {
  const wanted = Object.hasOwn(newFiles, name) ? newFiles[name]! : []
  if (wanted.length === 0) return null
  const { tracked, untracked } = await listChangedPaths(cwd)
  const chosen = wanted.filter((path) => untracked.includes(path))
  return chosen.length > 0 ? { paths: [...tracked, ...chosen], newFiles: chosen } : null
}

async function shipRepository(repo: LinkedTaskRepo, request: ShipRequest): Promise<RepoShipResult> {
  const { name, workPath } = repo
  if (!existsSync(workPath)) return { name, outcome: 'missing', pullRequestUrl: null }
  let step: ShipStep = 'commit'
  try {
    let status = await getGitConveyorStatus(workPath, { isFresh: true })
    if (!status.folder) throw new Error(t('repoSets.errors.notGitRepository', { path: workPath }))
    const { branches = {} } = request
    assertSeenBranch(status, Object.hasOwn(branches, name) ? branches[name] : undefined)
    // Hooks take their time, in which the branch may be switched.
    const seen = { branch: status.branch ?? undefined, destination: pushDestination(status) }
    const selection = await selectNewFiles(workPath, request, name)
    const hasChanges = status.dirtyTrackedFiles > 0 || selection !== null
    let hasActed = false
    const told = () => ({
      name,
      outcome: hasActed ? ('shipped' as const) : ('unchanged' as const),
      pullRequestUrl: status.openPullRequest?.url ?? null,
    })
    const isIdle = () => !hasChanges && !hasCommitsToShip(status, repo, false)
    if (isIdle()) return told()

    const { branch } = status
    let base: string | undefined
    if (branch) {
      const { baseBranch, aheadOfBase, shared } = await askBaseBranches(workPath, branch)
      status = { ...status, aheadOfBase: aheadOfBase ?? status.aheadOfBase }
      if (isIdle()) return told()
      if (!baseBranch) throw new Error(t('conveyor.errors.prBaseMissing'))
      refuseSharedBranch(branch, status, shared)
      base = baseBranch
    }
    if (hasChanges) {
      status = await commitAll(workPath, { message: request.message, ...selection }, seen.branch)
      hasActed = true
    }

    step = 'push'
    assertSeenBranch(status, seen.branch)
    const isPushed = status.hasUpstream && status.ahead === 0
    if (!isPushed && hasCommitsToShip(status, repo, hasActed)) {
      if (status.dirtyTrackedFiles > 0) throw new Error(t('repoSets.ship.errors.partlyCommitted'))
      status = await pushBranch(workPath, seen)
      hasActed = true
    }

    step = 'pullRequest'
    assertSeenBranch(status, seen.branch)
    const needsPullRequest = !status.openPullRequest && status.branch
    if (!needsPullRequest || !hasCommitsToShip(status, repo, hasActed)) return told()
    if (!status.pullRequestRepo) throw new Error(t('conveyor.errors.prNeedsGitHub'))
    const { title, body } = request
    const { url } = await createPullRequest(workPath, { title, body, base }, seen.branch)
    return { name, outcome: 'shipped', pullRequestUrl: url }
  } catch (error) {
    const failure = { failedStep: step, error: messageOf(error), pullRequestUrl: null }
    return { name, outcome: 'failed', ...failure }
  }
}

/** What is there to be linked: of repositories left out this time, what is open on GitHub. */
async function collectPullRequests(
  repos: readonly LinkedTaskRepo[],
  results: readonly RepoShipResult[],
): Promise<LinkedPullRequest[]> {
  const found: LinkedPullRequest[] = []
  for (const { name, workPath } of repos) {
    const result = results.find((shipped) => shipped.name === name)
    let url = result?.pullRequestUrl
    if (!result && existsSync(workPath)) {
      const status = await getGitConveyorStatus(workPath, { isFresh: true }).catch(() => null)
      url = status?.openPullRequest?.url
    }
    if (url) found.push({ name, url, workPath })
  }
  return found
}

/**
 * One pull request a repository with changes, each naming the others. What fails in one repository
 * stops no other; the main one, which the others may serve, comes last.
 */
export async function shipLinkedTask(
  repos: readonly LinkedTaskRepo[],
  request: ShipRequest,
): Promise<ShipResult> {
  const isMain = ({ role }: LinkedTaskRepo) => role === 'main'
  const ordered = [...repos.filter((repo) => !isMain(repo)), ...repos.filter(isMain)]
  const results: RepoShipResult[] = []
  for (const repo of ordered) {
    if (request.repos && !request.repos.includes(repo.name)) continue
    results.push(await shipRepository(repo, request))
  }
  for (const failure of await linkPullRequests(await collectPullRequests(ordered, results))) {
    const place = results.findIndex(({ name }) => name === failure.name)
    results.splice(place < 0 ? results.length : place, 1, failure)
  }
  return { repos: results }
}
