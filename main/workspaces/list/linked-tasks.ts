import { resolve } from 'node:path'
import { WHOLE_TREE_CHANGE } from '../../../shared/file-changes'
import { uniqueRepoName } from '../../../shared/git/repo-sets'
import { t } from '../../../shared/i18n'
import { pathsEqual } from '../../../shared/paths'
import type { VellStartOptions } from '../../../shared/types/agent'
import type { LinkedRepoStatus, RepoSet } from '../../../shared/types/git'
import type {
  LinkedTaskMode,
  LinkedTaskRepo,
  LinkedTaskWorkspace,
  Workspace,
  WorkspaceRemoveResult,
} from '../../../shared/types/workspace'
import {
  checkoutForLinkedTask,
  checkoutLinkedTask,
  readLinkedRepoStatuses,
  removeLinkedTaskCheckouts,
} from '../../git/linked-tasks/checkouts'
import { inspectRepoFolder } from '../../git/linked-tasks/repo-sets'
import { inspectGitRepository } from '../../git/repository'
import { worktreeBranchName } from '../../git/worktrees'
import { managedWorktreesDir } from './managed-worktrees'
import { deleteRepoMap, REPO_MAP_ENV, REPO_SET_EXTENSION_FILE, writeRepoMap } from './repo-map'
import { newWorkspaceId, type WorkspaceList } from './workspace-list'
import type { WorkspaceWatchers } from './workspace-watchers'

const mainRepo = ({ linkedTask }: LinkedTaskWorkspace): LinkedTaskRepo | undefined =>
  linkedTask.repos.find(({ role }) => role === 'main')

/** Tasks over several repositories: one checkout each, one of them shown in the panels. */
export class LinkedTasks {
  private readonly focusedRepoByWorkspace = new Map<string, string>()

  constructor(
    private readonly list: WorkspaceList,
    private readonly watchers: WorkspaceWatchers,
    private readonly isTrusted: (folder: string) => boolean,
    private readonly resolveAgentResource: (fileName: string) => string,
  ) {}

  async create(
    set: RepoSet,
    options: { mode: LinkedTaskMode; name?: string },
  ): Promise<LinkedTaskWorkspace> {
    const id = newWorkspaceId()
    const name = options.name?.trim() || set.name
    const repos = await checkoutLinkedTask(set.members, {
      mode: options.mode,
      taskId: id,
      branch: worktreeBranchName(name, id),
      worktreesDir: managedWorktreesDir(),
    })
    const main = repos.find(({ role }) => role === 'main') ?? repos[0]
    const workspace = this.list.append<LinkedTaskWorkspace>({
      ...this.list.newRecord(name, main?.workPath ?? '', id),
      kind: 'repoSet',
      linkedTask: { setId: set.id, setName: set.name, mode: options.mode, repos },
    })
    await this.list.save()
    return workspace
  }

  async addRepo(workspaceId: string, folder: string): Promise<LinkedTaskWorkspace> {
    const workspace = this.require(workspaceId)
    const { path, name } = await inspectRepoFolder(folder)
    const { repoRoot } = await inspectGitRepository(path)
    const { linkedTask, id } = workspace
    const isKnown = linkedTask.repos.some((repo) =>
      pathsEqual(resolve(repo.repoRoot), resolve(repoRoot)),
    )
    if (isKnown) throw new Error(t('repoSets.errors.alreadyInTask', { path: folder }))
    const taken = linkedTask.repos.map((repo) => repo.name)
    const repo = await checkoutForLinkedTask(
      { name: uniqueRepoName(name, taken), sourcePath: path, role: 'linked' },
      {
        mode: linkedTask.mode,
        taskId: id,
        branch: mainRepo(workspace)?.branch ?? worktreeBranchName(workspace.name, id),
        worktreesDir: managedWorktreesDir(),
      },
      linkedTask.repos,
    )
    linkedTask.repos.push(repo)
    await this.list.save()
    await this.updateRepoMap(workspace)
    return workspace
  }

  /** Its agents look at the map before every turn, also those that are not restarted. */
  async updateRepoMap(workspace: LinkedTaskWorkspace): Promise<void> {
    await writeRepoMap(workspace, this.isTrusted)
  }

  focus(workspaceId: string, name: string): void {
    const workspace = this.require(workspaceId)
    const repo = workspace.linkedTask.repos.find((candidate) => candidate.name === name)
    if (!repo) throw new Error(t('repoSets.errors.repositoryNotInTask', { name }))
    if (this.focusedRepo(workspace)?.name === name) return
    this.focusedRepoByWorkspace.set(workspaceId, name)
    this.list.replaceFileService(workspaceId, repo.workPath)
    if (this.list.activeId !== workspaceId) return
    this.watchers.reattach()
    this.watchers.report(WHOLE_TREE_CHANGE)
  }

  focusedRepo(workspace: Workspace): LinkedTaskRepo | null {
    if (workspace.kind !== 'repoSet') return null
    const name = this.focusedRepoByWorkspace.get(workspace.id)
    const named = workspace.linkedTask.repos.find((repo) => repo.name === name)
    return named ?? mainRepo(workspace) ?? null
  }

  /** Takes back what was made for the task, save what holds changes. */
  async remove({ id, linkedTask }: LinkedTaskWorkspace): Promise<WorkspaceRemoveResult> {
    const made = linkedTask.repos.filter(({ managed }) => managed)
    const preserved = await removeLinkedTaskCheckouts(made)
    this.focusedRepoByWorkspace.delete(id)
    await deleteRepoMap(id)
    return {
      worktreeRemoved: made.length > preserved.length,
      ...(preserved.length > 0 && { preservedWorktreePaths: preserved }),
    }
  }

  status(workspaceId: string): Promise<LinkedRepoStatus[]> {
    const workspace = this.require(workspaceId)
    const focused = this.focusedRepo(workspace)?.name ?? ''
    return readLinkedRepoStatuses(workspace.linkedTask.repos, focused)
  }

  require(workspaceId: string): LinkedTaskWorkspace {
    const workspace = this.list.require(workspaceId)
    if (workspace.kind !== 'repoSet') throw new Error(t('repoSets.errors.notLinkedTask'))
    return workspace
  }

  /** Tells the agent of a task which repositories belong to it. */
  async completeStartOptions(
    workspace: Workspace,
    options: VellStartOptions,
  ): Promise<VellStartOptions> {
    if (workspace.kind !== 'repoSet') return options
    const extension = this.resolveAgentResource(REPO_SET_EXTENSION_FILE)
    const repoMap = await writeRepoMap(workspace, this.isTrusted)
    return {
      ...options,
      args: [...(options.args ?? []), '-e', extension],
      env: { ...options.env, [REPO_MAP_ENV]: repoMap },
    }
  }
}
