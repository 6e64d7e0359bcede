import { MAX_COMMIT_MESSAGE_LENGTH } from '../../shared/git/limits'
import { t } from '../../shared/i18n'
import type { CommitOptions, GitConveyorStatus } from '../../shared/types/git'
import { appLog } from '../base/app-log'
import { listNames, listUnstaged, runOnPaths } from './changed-paths'
import { assertSeenBranch, type CheckoutState, readCheckoutState } from './checkout-state'
import { hasStagedChanges, resolveCommittablePaths, stagedPaths } from './commit-selection'
import { getGitConveyorStatus } from './conveyor-status'
import { activeGitOperation } from './operation-in-progress'
import { changeWithGit, GitCommandError, gitValue } from './run-git'

/** A failure is told without our arguments: the message among them is back in its writer's dialog. */
async function described(commit: Promise<unknown>): Promise<void> {
  try {
    await commit
  } catch (error) {
    if (!(error instanceof GitCommandError)) throw error
    throw new GitCommandError(['commit'], error.exitCode, error.stdout, error.stderr)
  }
}

const MAX_NAMED_CONFLICTS = 10
const LAST_COMMITS_FILES =
  'diff-tree --root --no-commit-id --no-renames --name-only -r -z HEAD'.split(' ')

/**
 * What a commit has left staged, but nothing that was so before or that an agent stages meanwhile.
 * Should it fail, the commit's own outcome still counts.
 */
async function unstageOwn(
  cwd: string,
  before: readonly string[],
  listOwn: () => Promise<string[]>,
): Promise<void> {
  const wasStaged = new Set(before)
  try {
    const added = (await stagedPaths(cwd)).filter((path) => !wasStaged.has(path))
    if (added.length === 0) return
    const isOwn = new Set(await listOwn())
    const own = added.filter((path) => isOwn.has(path))
    if (own.length > 0) await runOnPaths(['reset', '--quiet'], cwd, own)
  } catch (error) {
    appLog.warn('git', 'Changes of a commit stayed staged', error)
  }
}

/** Takes exactly these files as they are on disk. When git or a hook refuses, nothing has changed. */
async function commitPaths(
  message: string,
  cwd: string,
  changed: readonly string[],
  { dirtySubmodules }: CheckoutState,
  staged: readonly string[] = [],
): Promise<void> {
  const paths = changed.filter((path) => !dirtySubmodules.includes(path))
  if (paths.length === 0) {
    throw new Error(
      changed.length > 0
        ? t('errors.git.submoduleChanges', { paths: [...new Set(changed)].join(', ') })
        : t('errors.git.noTrackedChanges'),
    )
  }
  const sparse = ['config', '--type=bool', 'core.sparseCheckout']
  const isSparse = (await gitValue(sparse, cwd).catch(() => '')) === 'true'
  // "--only" leaves out what else is staged, but can't take a file that a folder stands in place of.
  // "--include" can, but passes over files outside of a sparse checkout.
  const isOnly = staged.length > 0 || isSparse
  const command = ['commit', '-m', message, isOnly ? '--only' : '--include']
  await described(runOnPaths(command, cwd, paths))
  if (!isOnly) return
  // Of what a hook has added to the commit, such as a file that it formatted, the opposite is staged.
  const committed = new Set(paths)
  const kept = staged.filter((path) => !committed.has(path))
  await unstageOwn(cwd, kept, () => listNames(LAST_COMMITS_FILES, cwd))
}

const foldersOf = (path: string): string[] =>
  path.split('/').map((_, index, parts) => parts.slice(0, index).join('/'))

async function commitSelectedPaths(
  cwd: string,
  message: string,
  options: Pick<CommitOptions, 'newFiles'> & { paths: string[] },
  state: CheckoutState,
): Promise<void> {
  const selection = await resolveCommittablePaths(cwd, options.paths, options.newFiles)
  const { worktreeRoot, paths, newFiles } = selection
  const staged = await stagedPaths(cwd)
  if (newFiles.length === 0) return commitPaths(message, cwd, paths, state, staged)
  try {
    // Only made known: should all end here, they still show among the changes, as new files.
    await described(runOnPaths(['add', '--intent-to-add'], cwd, newFiles))
    await commitPaths(message, cwd, paths, state, staged)
  } catch (error) {
    // The commit was made after all when git is ended during its last hook. Else what was added here
    // goes, and only that: the rest of the index is the user's.
    if ((await readCheckoutState(cwd)).head === state.head) {
      // Only at the top does this command read names from its input.
      const unstage = ['-C', worktreeRoot, 'rm', '--cached', '--force', '--quiet']
      await runOnPaths([...unstage, '--ignore-unmatch'], cwd, newFiles).catch(() => {})
      // A new file may stand in a folder that took the place of a file.
      await unstageOwn(cwd, staged, async () => newFiles.flatMap(foldersOf))
    }
    throw error
  }
}

async function commitWorkspace(cwd: string, message: string, state: CheckoutState): Promise<void> {
  if (await hasStagedChanges(cwd)) {
    return described(changeWithGit(['commit', '-m', message], cwd))
  }
  const paths = await listUnstaged(cwd, '--', '.')
  // Of some of these git says nothing in a diff, and the user would look for them in vain.
  await commitPaths(message, cwd, [...paths, ...state.dirtySubmodules], state)
}

/** Commits the chosen files, or else what is staged, or else all changes of known files. */
export async function commitAll(
  cwd: string,
  options: CommitOptions,
  seenBranch?: string,
): Promise<GitConveyorStatus> {
  const message = options.message.trim()
  if (!message) throw new Error(t('errors.git.commitMessageRequired'))
  if (message.length > MAX_COMMIT_MESSAGE_LENGTH) {
    throw new Error(t('errors.git.commitMessageTooLong', { max: MAX_COMMIT_MESSAGE_LENGTH }))
  }
  const state = await readCheckoutState(cwd)
  assertSeenBranch(state, seenBranch)
  if (!state.branch) throw new Error(t('errors.git.detachedHeadCommit'))
  const operation = await activeGitOperation(cwd)
  if (operation) throw new Error(t('errors.git.operationInProgressCommit', { operation }))
  if (state.conflictedFiles.length > 0) {
    const paths = state.conflictedFiles.slice(0, MAX_NAMED_CONFLICTS).join(', ')
    throw new Error(t('errors.git.unmergedFiles', { paths }))
  }
  if (state.dirtyFiles === 0) throw new Error(t('errors.git.workingTreeClean'))

  const { paths, newFiles } = options
  if (paths) await commitSelectedPaths(cwd, message, { paths, newFiles }, state)
  else await commitWorkspace(cwd, message, state)
  return getGitConveyorStatus(cwd)
}
