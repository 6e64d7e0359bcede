import { t } from '../../shared/i18n'
import type { GitConveyorStatus } from '../../shared/types/git'
import { LITERAL_PATH, listNames, runOnPaths } from './changed-paths'
import { type CheckoutState, readCheckoutState } from './checkout-state'
import { physicalWorktreeRoot } from './commit-selection'
import { getGitConveyorStatus, hasNoRepository } from './conveyor-status'
import { activeGitOperation } from './operation-in-progress'
import { changeWithGit, GitCommandError, gitValue, runGit } from './run-git'

const GIT_SWITCH_REFUSED_EXIT_CODE = 1
const GIT_LISTED_PATH_PREFIX = '\t'

/** An expected answer to the wish for another branch, with the text for the user. */
export class GitSwitchRefusal extends Error {}

export async function listLocalBranches(cwd: string): Promise<string[]> {
  const args = ['for-each-ref', '--sort=refname', '--format=%(refname:lstrip=2)', 'refs/heads/']
  try {
    return (await gitValue(args, cwd)).split(/\r?\n/).filter(Boolean)
  } catch (error) {
    if (hasNoRepository(cwd, error)) return []
    throw error
  }
}

/** Repositories within keep their own changes, whatever is checked out around them. */
const hasChanges = ({ dirtyFiles, dirtySubmodules, innerRepositories }: CheckoutState) =>
  dirtyFiles > dirtySubmodules.length + innerRepositories.length

/**
 * Where git is set to update submodules too, it would reset one that only the other branch knows, and
 * lose what was changed in it.
 */
async function optionsToKeep(inner: string[], cwd: string, branch: string): Promise<string[]> {
  if (inner.length === 0) return []
  const args = ['ls-tree', '-r', '-z', '--full-tree', '--name-only', `refs/heads/${branch}`, '--']
  const known = await listNames([...args, ...inner.map((path) => LITERAL_PATH + path)], cwd)
  return inner.some((path) => known.includes(path)) ? ['--no-recurse-submodules'] : []
}

/** Git refused because of files that it ignores, and so shows nowhere: name them. */
async function ignoredFilesRefusal(
  cwd: string,
  branch: string,
  error: unknown,
  before: CheckoutState,
): Promise<GitSwitchRefusal | null> {
  if (!(error instanceof GitCommandError) || error.exitCode !== GIT_SWITCH_REFUSED_EXIT_CODE) {
    return null
  }
  const listed = error.stderr
    .split(/\r?\n/)
    .filter((line) => line.startsWith(GIT_LISTED_PATH_PREFIX))
    .map((line) => line.slice(GIT_LISTED_PATH_PREFIX.length))
  if (listed.length === 0) return null
  const now = await readCheckoutState(cwd)
  if (now.branch !== before.branch || now.head !== before.head) return null
  if (hasChanges(now)) return new GitSwitchRefusal(t('errors.git.commitBeforeSwitch'))
  const files = [...new Set(listed)].join('\n')
  return new GitSwitchRefusal(t('errors.git.ignoredFilesBlockSwitch', { branch, files }))
}

export async function switchLocalBranch(cwd: string, branch: string): Promise<GitConveyorStatus> {
  if (branch.startsWith('-') || !(await listLocalBranches(cwd)).includes(branch)) {
    throw new GitSwitchRefusal(t('errors.git.localBranchRequired'))
  }
  const operation = await activeGitOperation(cwd)
  if (operation) {
    throw new GitSwitchRefusal(t('errors.git.operationInProgressSwitch', { operation }))
  }
  const before = await readCheckoutState(cwd)
  if (hasChanges(before)) throw new GitSwitchRefusal(t('errors.git.commitBeforeSwitch'))
  if (before.rewrittenFiles.length > 0) {
    // They are no change, but git would refuse to leave them.
    const worktreeRoot = await physicalWorktreeRoot(cwd)
    await runOnPaths(['add', '--update'], worktreeRoot, before.rewrittenFiles).catch(() => {})
  }
  const keepInner = await optionsToKeep(before.innerRepositories, cwd, branch)
  try {
    const options = ['--no-guess', '--no-overwrite-ignore', ...keepInner]
    await changeWithGit(['switch', ...options, '--', branch], cwd)
  } catch (error) {
    throw (await ignoredFilesRefusal(cwd, branch, error, before)) ?? error
  }
  return getGitConveyorStatus(cwd)
}

async function isBranchName(cwd: string, name: string): Promise<boolean> {
  if (name.startsWith('-')) return false
  // Git puts a branch's name in place of shorthands such as "@{-1}".
  const args = ['check-ref-format', '--branch', name]
  return runGit(args, cwd).then(
    ({ stdout }) => stdout.replace(/\r?\n$/, '') === name,
    () => false,
  )
}

/** At the commit checked out; changes not committed yet come along. */
export async function createLocalBranch(cwd: string, name: string): Promise<GitConveyorStatus> {
  if (!(await isBranchName(cwd, name))) {
    throw new GitSwitchRefusal(t('errors.git.branchNameInvalid', { name }))
  }
  if ((await listLocalBranches(cwd)).includes(name)) {
    throw new GitSwitchRefusal(t('errors.git.branchExists', { name }))
  }
  const operation = await activeGitOperation(cwd)
  if (operation) {
    throw new GitSwitchRefusal(t('errors.git.operationInProgressCreateBranch', { operation }))
  }
  await changeWithGit(['switch', '--no-track', '--create', name], cwd)
  return getGitConveyorStatus(cwd)
}
