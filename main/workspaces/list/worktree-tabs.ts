import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { t, tEnglish } from '../../../shared/i18n'
import { inTurn } from '../../../shared/in-turn'
import { pathsEqual } from '../../../shared/paths'
import type {
  CreateTabOptions,
  Workspace,
  WorkspaceRemoveResult,
  WorktreeWorkspace,
} from '../../../shared/types/workspace'
import { appLog } from '../../base/app-log'
import { expectAnswer } from '../../base/silent-drive'
import { extractGitHubPullRequestUrl } from '../../git/github'
import { failureDetail } from '../../git/linked-tasks/checkouts'
import { resolvePullRequestHeadBranch } from '../../git/pull-requests'
import { inspectGitRepository } from '../../git/repository'
import {
  createGitWorktree,
  FALLBACK_SLUG,
  type GitWorktreeEntry,
  isSpelledBySlug,
  listGitWorktrees,
  reconnectGitWorktree,
  removeGitWorktree,
  slugifyWorktreePart,
  worktreeBranchName,
  worktreeTargetPath,
} from '../../git/worktrees'
import { projectFolder } from './closed-tabs'
import { isManagedWorktreePath, managedWorktreesDir, physicalPath } from './managed-worktrees'
import { newWorkspaceId, type WorkspaceList } from './workspace-list'

const GENERATED_BRANCH_PREFIX = 'vell/'
const TASK_LABEL_LENGTH = 60

const normaliseTask = (task: string): string => task.trim().replace(/\s+/g, ' ').toLowerCase()

/** Whether a tab made for this task, and for no longer one, would have got the branch, but for its id. */
function isGeneratedFor(branch: string, task: string): boolean {
  const isWhole = task.length <= TASK_LABEL_LENGTH && !/[\r\n]/.test(task)
  if (!isWhole || !isSpelledBySlug(task)) return false
  const slug = slugifyWorktreePart(task)
  // Every task without a Latin letter gets this one: it tells nothing about the task.
  if (slug === FALLBACK_SLUG) return false
  const prefix = `${GENERATED_BRANCH_PREFIX}${slug}-`
  return branch.startsWith(prefix) && /^\d+-[a-z0-9]+$/.test(branch.slice(prefix.length))
}

function isNamedByTask(branch: string, task: string): boolean {
  return branch.includes('/') && normaliseTask(task).includes(branch)
}

/** Whether somebody works there on something else. */
function hasOtherTask(workspace: Workspace, path: string, task: string): boolean {
  const isHere = (folder: string) => pathsEqual(physicalPath(folder), path)
  if (workspace.kind === 'repoSet') {
    return workspace.linkedTask.repos.some(({ workPath }) => isHere(workPath))
  }
  return (
    workspace.kind === 'worktree' &&
    workspace.taskPrompt !== undefined &&
    normaliseTask(workspace.taskPrompt) !== normaliseTask(task) &&
    isHere(workspace.path)
  )
}

/** Until a worktree has its tab, a task that is called alike would take it for its own. */
const makeInTurn = inTurn()

/** A tab on a new worktree, so that its agent's edits never touch the source checkout. */
export async function createWorktreeWorkspace(
  list: WorkspaceList,
  options: CreateTabOptions,
): Promise<Workspace> {
  const source = list.find(options.sourceWorkspaceId ?? list.activeId)
  if (!source) throw new Error(t('errors.workspace.noSourceForNewTab'))
  await expectAnswer(source.path)
  if (!existsSync(source.path)) {
    throw new Error(t('errors.workspace.sourceFolderMissing', { path: source.path }))
  }
  return makeInTurn(() => findOrCreateWorktree(list, source, options))
}

async function findOrCreateWorktree(
  list: WorkspaceList,
  source: Workspace,
  options: CreateTabOptions,
): Promise<Workspace> {
  const repository = await inspectGitRepository(source.path)
  const taskPrompt = options.taskPrompt?.trim() ?? ''
  if (taskPrompt) {
    const related = await findRelatedWorktree(list, source.path, repository.repoRoot, taskPrompt)
    if (related) return related
    if (extractGitHubPullRequestUrl(taskPrompt)) {
      throw new Error(t('errors.workspace.pullRequestNotCheckedOut'))
    }
  }

  const id = newWorkspaceId()
  const name = options.name?.trim()
  const branch = worktreeBranchName(name || `${source.name}-tab`, id)
  const targetPath = worktreeTargetPath(managedWorktreesDir(), repository.repoRoot, id)
  await createGitWorktree({ sourceCwd: source.path, targetPath, branch })
  const workspace = list.append<WorktreeWorkspace>({
    ...list.newRecord(name || `${source.name} · tab`, targetPath, id),
    kind: 'worktree',
    repoRoot: repository.repoRoot,
    sourcePath: projectFolder(source),
    branch,
    baseRef: repository.head,
    sourceWasDirty: repository.status !== '',
    managed: true,
    ...(taskPrompt && { taskPrompt }),
  })
  await list.save()
  return workspace
}

/** The worktree of ours that a task speaks of, when there is exactly one. */
async function findRelatedWorktree(
  list: WorkspaceList,
  sourcePath: string,
  repoRoot: string,
  task: string,
): Promise<Workspace | null> {
  const source = physicalPath(sourcePath)
  const root = physicalPath(repoRoot)
  const wanted = normaliseTask(task)
  const isWorktree = (workspace: Workspace): workspace is WorktreeWorkspace =>
    workspace.kind === 'worktree'
  const saved = list.records
    .filter(isWorktree)
    .find(
      (workspace) =>
        workspace.taskPrompt !== undefined &&
        normaliseTask(workspace.taskPrompt) === wanted &&
        Boolean(workspace.repoRoot) &&
        pathsEqual(workspace.repoRoot, repoRoot) &&
        existsSync(workspace.path) &&
        isManagedWorktreePath(workspace.path) &&
        !pathsEqual(physicalPath(workspace.path), source),
    )
  if (saved) return saved

  const pullRequest = extractGitHubPullRequestUrl(task)
  const head = pullRequest
    ? await resolvePullRequestHeadBranch(sourcePath, pullRequest).catch(() => null)
    : null
  const [, ...added] = await listGitWorktrees(sourcePath).catch(() => [])
  const isMeant = (path: string, branch: string) =>
    isNamedByTask(branch, task) ||
    (isGeneratedFor(branch, task) &&
      !list.records.some((workspace) => hasOtherTask(workspace, path, task)))
  const matches = added
    .map((entry) => ({ ...entry, path: physicalPath(entry.path) }))
    .filter(
      ({ path, bare, branch }) =>
        !bare &&
        branch !== null &&
        (head ? branch === head : isMeant(path, branch.toLowerCase())) &&
        !pathsEqual(path, root) &&
        !pathsEqual(path, source) &&
        isManagedWorktreePath(path) &&
        existsSync(path),
    )
  const [match] = matches
  if (!match || matches.length > 1) return null
  return (await list.findLinked(match.path)) ?? adoptExistingWorktree(list, repoRoot, match, task)
}

async function adoptExistingWorktree(
  list: WorkspaceList,
  repoRoot: string,
  { path, branch, head }: GitWorktreeEntry,
  taskPrompt: string,
): Promise<WorktreeWorkspace> {
  const name = branch?.split('/').pop() || basename(path) || 'Existing worktree'
  const workspace = list.append<WorktreeWorkspace>({
    ...list.newRecord(name, path),
    kind: 'worktree',
    repoRoot,
    ...(branch && { branch }),
    ...(head && { baseRef: head }),
    managed: false,
    taskPrompt,
  })
  await list.save()
  return workspace
}

/** The worktrees of a moved project's isolated tasks still name its old folder. */
export async function reconnectWorktrees(list: WorkspaceList, project: Workspace): Promise<void> {
  const checkouts = list.records.flatMap((task) =>
    task.kind === 'repoSet'
      ? task.linkedTask.repos
      : [{ sourcePath: projectFolder(task), workPath: task.path }],
  )
  const reconnect = async ({ sourcePath, workPath }: (typeof checkouts)[number]) => {
    const isOwn = pathsEqual(await list.standingFolder(sourcePath), project.path)
    if (isOwn) await reconnectGitWorktree(workPath, project.path)
  }
  await Promise.allSettled(checkouts.map(reconnect))
}

/** Takes the worktree of a closed tab away, if it is ours and holds no changes. */
export async function removeWorktree({
  repoRoot,
  path,
  managed,
}: WorktreeWorkspace): Promise<WorkspaceRemoveResult> {
  if (managed === false || !repoRoot) return {}
  try {
    await removeGitWorktree(repoRoot, path)
    return { worktreeRemoved: true }
  } catch (error) {
    const detail = failureDetail(error, tEnglish)
    appLog.warn('workspaces', 'Preserved managed worktree while closing tab', detail)
    return { preservedWorktreePaths: [path] }
  }
}
