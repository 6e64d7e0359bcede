import { existsSync } from 'node:fs'
import { uniqueRepoName } from '../../../shared/git/repo-sets'
import { type Translate, t, tEnglish } from '../../../shared/i18n'
import type { LinkedRepoStatus, RepoSetMember } from '../../../shared/types/git'
import type { LinkedTaskMode, LinkedTaskRepo } from '../../../shared/types/workspace'
import { messageOf } from '../../../shared/values'
import { appLog } from '../../base/app-log'
import { listChangedPaths } from '../changed-paths'
import { isFolder } from '../commit-selection'
import { getGitConveyorStatus } from '../conveyor-status'
import { inspectGitRepository } from '../repository'
import { UntrustedRepositoryError } from '../repository-trust'
import { describeGitFailure, GitCommandError } from '../run-git'
import {
  createGitWorktree,
  discardNewWorktree,
  removeGitWorktree,
  slugifyWorktreePart,
  worktreeTargetPath,
} from '../worktrees'

interface LinkedTaskCheckoutOptions {
  mode: LinkedTaskMode
  taskId: string
  branch: string
  worktreesDir: string
}

export function failureDetail(error: unknown, translate: Translate): string {
  if (error instanceof GitCommandError) {
    return describeGitFailure(error.args, error.stdout, error.stderr, translate)
  }
  return messageOf(error)
}

/** `others` are the repositories that the task already has. */
export async function checkoutForLinkedTask(
  { name, role, sourcePath }: RepoSetMember,
  { mode, taskId, branch, worktreesDir }: LinkedTaskCheckoutOptions,
  others: readonly LinkedTaskRepo[],
): Promise<LinkedTaskRepo> {
  const source = await inspectGitRepository(sourcePath)
  const { repoRoot } = source
  const repo = { name, role, sourcePath, repoRoot }
  if (mode === 'inPlace') {
    return { ...repo, workPath: sourcePath, branch: source.branch, managed: false }
  }
  const suffix = `${taskId}-${slugifyWorktreePart(name)}`
  // Of names without a Latin letter, the folder's name keeps nothing that tells them apart.
  const workPath = uniqueRepoName(
    worktreeTargetPath(worktreesDir, repoRoot, suffix),
    others.map((other) => other.workPath),
  )
  await createGitWorktree({ sourceCwd: sourcePath, targetPath: workPath, branch })
  return {
    ...repo,
    workPath,
    branch,
    baseRef: source.head,
    managed: true,
    ...(source.status && { sourceWasDirty: true }),
  }
}

/** Takes back what a failed start made; what git won't let go stays and is logged. */
async function discardNewCheckouts(repos: readonly LinkedTaskRepo[]): Promise<void> {
  for (const { managed, branch, repoRoot, workPath } of repos) {
    if (!managed || !branch) continue
    try {
      await discardNewWorktree({ sourceCwd: repoRoot, targetPath: workPath, branch })
    } catch (error) {
      appLog.warn(
        'linked-task',
        'Could not undo a worktree of a task that failed to start',
        failureDetail(error, tEnglish),
      )
    }
  }
}

/** A working copy in each repository of a set, or, when one fails, in none. */
export async function checkoutLinkedTask(
  members: readonly RepoSetMember[],
  options: LinkedTaskCheckoutOptions,
): Promise<LinkedTaskRepo[]> {
  // A set edited by hand may break this rule, and the task opens in its main repository.
  if (members.filter(({ role }) => role === 'main').length !== 1) {
    throw new Error(t('repoSets.errors.oneMainRepository'))
  }
  const repos: LinkedTaskRepo[] = []
  for (const member of members) {
    try {
      repos.push(await checkoutForLinkedTask(member, options, repos))
    } catch (cause) {
      await discardNewCheckouts(repos)
      const detail = failureDetail(cause, t)
      throw new Error(t('repoSets.errors.checkoutFailed', { name: member.name, detail }), { cause })
    }
  }
  return repos
}

/** Removes the worktrees that we made for a task. Answers the folders that git kept for their changes. */
export async function removeLinkedTaskCheckouts(
  repos: readonly LinkedTaskRepo[],
): Promise<string[]> {
  const kept: string[] = []
  for (const { managed, repoRoot, workPath } of repos) {
    if (!managed) continue
    try {
      await removeGitWorktree(repoRoot, workPath)
    } catch (error) {
      kept.push(workPath)
      appLog.warn(
        'linked-task',
        'Preserved a linked task worktree while closing its tab',
        failureDetail(error, tEnglish),
      )
    }
  }
  return kept
}

/** One row a repository. One that is gone or can't be read keeps what the task recorded. */
export function readLinkedRepoStatuses(
  repos: readonly LinkedTaskRepo[],
  focusedName: string,
): Promise<LinkedRepoStatus[]> {
  return Promise.all(
    repos.map(async ({ name, role, workPath, branch, sourceWasDirty }) => {
      const row: LinkedRepoStatus = {
        name,
        role,
        workPath,
        branch,
        exists: existsSync(workPath),
        focused: name === focusedName,
        changedFiles: 0,
        newFiles: [],
        pullRequestUrl: null,
        sourceWasDirty: sourceWasDirty === true,
      }
      if (!row.exists) return row
      try {
        const status = await getGitConveyorStatus(workPath)
        const mayHaveNewFiles = status.dirtyFiles > status.dirtyTrackedFiles
        const untracked = mayHaveNewFiles ? (await listChangedPaths(workPath)).untracked : []
        return {
          ...row,
          branch: status.branch,
          changedFiles: status.dirtyFiles,
          newFiles: untracked.filter((path) => !isFolder(path)),
          pullRequestUrl: status.openPullRequest?.url ?? null,
        }
      } catch (error) {
        const isUntrusted = error instanceof UntrustedRepositoryError
        return { ...row, problem: { isUntrusted, text: messageOf(error) } }
      }
    }),
  )
}
