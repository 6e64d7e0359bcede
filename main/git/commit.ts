import { t } from '../../shared/i18n'
import { MAX_COMMIT_MESSAGE_LENGTH } from '../../shared/limits'
import type { CommitOptions, GitConveyorStatus } from '../../shared/types/git'
import { type CheckoutState, readCheckoutState } from './checkout-state'
import {
  hasStagedChanges,
  physicalWorktreeRoot,
  resolveCommittablePaths,
  unstagedPaths,
} from './commit-selection'
import { getGitConveyorStatus } from './conveyor-status'
import { activeGitOperation } from './operation-in-progress'
import { changeWithGit, GitCommandError } from './run-git'

const PATHS_FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** Too many names would not fit a command line. */
async function runOnPaths(command: string[], worktreeRoot: string, paths: readonly string[]) {
  const args = ['--literal-pathspecs', ...command, ...PATHS_FROM_INPUT]
  await changeWithGit(args, worktreeRoot, paths.join('\0'))
}

/** A failure is told without our arguments: the message among them is back in its writer's dialog. */
async function described(commit: Promise<unknown>): Promise<void> {
  try {
    await commit
  } catch (error) {
    if (!(error instanceof GitCommandError)) throw error
    throw new GitCommandError(['commit'], error.exitCode, error.stdout, error.stderr)
  }
}

/** Takes exactly these files as they are on disk. When git or a hook refuses, nothing has changed. */
async function commitPaths(
  message: string,
  worktreeRoot: string,
  changed: readonly string[],
  { dirtySubmodules }: CheckoutState,
): Promise<void> {
  const paths = changed.filter((path) => !dirtySubmodules.includes(path))
  if (paths.length === 0) {
    throw new Error(
      changed.length > 0
        ? t('errors.git.submoduleChanges', { paths: [...new Set(changed)].join(', ') })
        : t('errors.git.noTrackedChanges'),
    )
  }
  await described(runOnPaths(['commit', '-m', message, '--only'], worktreeRoot, paths))
}

async function commitSelectedPaths(
  cwd: string,
  message: string,
  options: Pick<CommitOptions, 'newFiles'> & { paths: string[] },
  state: CheckoutState,
): Promise<void> {
  const selection = await resolveCommittablePaths(cwd, options.paths, options.newFiles)
  const { worktreeRoot, paths, newFiles } = selection
  if (newFiles.length === 0) return commitPaths(message, worktreeRoot, paths, state)
  try {
    // Only made known: should all end here, they still show among the changes, as new files.
    await described(runOnPaths(['add', '--intent-to-add'], worktreeRoot, newFiles))
    await commitPaths(message, worktreeRoot, paths, state)
  } catch (error) {
    // The commit was made after all when git is ended during its last hook. Else what was added here
    // goes, and only that: the rest of the index is the user's.
    if ((await readCheckoutState(cwd)).head === state.head) {
      const unstage = ['rm', '--cached', '--force', '--quiet', '--ignore-unmatch']
      await runOnPaths(unstage, worktreeRoot, newFiles).catch(() => {})
    }
    throw error
  }
}

async function commitWorkspace(cwd: string, message: string, state: CheckoutState): Promise<void> {
  if (await hasStagedChanges(cwd)) {
    return described(changeWithGit(['commit', '-m', message], cwd))
  }
  const [worktreeRoot, paths] = await Promise.all([physicalWorktreeRoot(cwd), unstagedPaths(cwd)])
  // Of some of these git says nothing in a diff, and the user would look for them in vain.
  await commitPaths(message, worktreeRoot, [...paths, ...state.dirtySubmodules], state)
}

/** Commits the chosen files, or else what is staged, or else all changes of known files. */
export async function commitAll(cwd: string, options: CommitOptions): Promise<GitConveyorStatus> {
  const message = options.message.trim()
  if (!message) throw new Error(t('errors.git.commitMessageRequired'))
  if (message.length > MAX_COMMIT_MESSAGE_LENGTH) {
    throw new Error(t('errors.git.commitMessageTooLong', { max: MAX_COMMIT_MESSAGE_LENGTH }))
  }
  const state = await readCheckoutState(cwd)
  if (!state.branch) throw new Error(t('errors.git.detachedHeadCommit'))
  const operation = await activeGitOperation(cwd)
  if (operation) throw new Error(t('errors.git.operationInProgressCommit', { operation }))
  if (state.dirtyFiles === 0) throw new Error(t('errors.git.workingTreeClean'))

  const { paths, newFiles } = options
  if (paths) await commitSelectedPaths(cwd, message, { paths, newFiles }, state)
  else await commitWorkspace(cwd, message, state)
  return getGitConveyorStatus(cwd)
}
