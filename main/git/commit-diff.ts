import { createHash } from 'node:crypto'
import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { gitDiffArgs } from '../../shared/git/diff'
import type { CommitSelectionRequest } from '../../shared/types/git'
import { joinNames } from './changed-paths'
import { type CheckoutState, readCheckoutState } from './checkout-state'
import { type CommitSelection, hasStagedChanges, resolveCommittablePaths } from './commit-selection'
import { execGit, isMissingRepositoryError, lookingGitEnv, runGit } from './run-git'

interface CommitDiffSnapshot {
  /** Changes with the folder, the commit checked out, the branch and any byte of the whole diff. */
  fingerprint: string
  /** The beginning of a very long one. */
  diff: string
}

const COMMIT_DIFF_OPTIONS = ['--binary', '--full-index', '--no-textconv', '--no-renames']
const MAX_DIFF_BYTES = 16 * 1024 * 1024

async function snapshotDiff(
  scope: string,
  { head, branch }: CheckoutState,
  args: string[],
  env: NodeJS.ProcessEnv,
): Promise<CommitDiffSnapshot | null> {
  // The JSON text of all four, written piece by piece: the diff may not fit into memory.
  const hash = createHash('sha256').update(
    `${JSON.stringify([scope, head, branch]).slice(0, -1)},"`,
  )
  const { stdout: diff } = await execGit(args, scope, {
    env,
    maxOutputBytes: MAX_DIFF_BYTES,
    mayCut: true,
    onOutput: (text, stream) => {
      if (stream === 'stdout') hash.update(JSON.stringify(text).slice(1, -1))
    },
  })
  return diff ? { fingerprint: hash.update('"]').digest('hex'), diff } : null
}

/** On an index of its own, so that the user's stays as it is. */
async function readSelectedPathsDiff(
  { worktreeRoot, paths }: CommitSelection,
  state: CheckoutState,
): Promise<CommitDiffSnapshot | null> {
  if (paths.length === 0) return null
  const folder = await mkdtemp(join(tmpdir(), 'vell-desktop-commit-'))
  try {
    const env = { ...lookingGitEnv(), GIT_INDEX_FILE: join(folder, 'index') }
    await runGit(['read-tree', state.head || '--empty'], worktreeRoot, env)
    const update = ['update-index', '--add', '--remove', '-z', '--stdin']
    await execGit(update, worktreeRoot, { env, input: joinNames(paths) })
    return await snapshotDiff(
      worktreeRoot,
      state,
      gitDiffArgs('--cached', ...COMMIT_DIFF_OPTIONS),
      env,
    )
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** What a commit with the same selection would record; null when that is nothing. */
export async function readCommitDiff(
  cwd: string,
  { paths, newFiles }: CommitSelectionRequest = {},
): Promise<CommitDiffSnapshot | null> {
  let state: CheckoutState
  try {
    state = await readCheckoutState(cwd)
  } catch (error) {
    if (isMissingRepositoryError(error)) return null
    throw error
  }
  if (!state.branch) return null
  if (paths) {
    return readSelectedPathsDiff(await resolveCommittablePaths(cwd, paths, newFiles), state)
  }
  const staged = (await hasStagedChanges(cwd)) ? ['--cached'] : []
  const args = gitDiffArgs(...staged, ...COMMIT_DIFF_OPTIONS, '--', '.')
  return snapshotDiff(await realpath(cwd), state, args, lookingGitEnv())
}
