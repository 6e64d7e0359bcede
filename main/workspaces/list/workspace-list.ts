import { t } from '../../../shared/i18n'
import { pathGroupKey, pathsEqual } from '../../../shared/paths'
import type { SessionRuntimeInfo, Workspace } from '../../../shared/types/workspace'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { appLog } from '../../base/app-log'
import { getGuiDataPath } from '../../base/data-dir'
import { resolvedPath, resolveRealPath } from '../../base/real-path'
import { FileService } from '../../files/file-service'
import { foldersLeadingTo, standingFolder, withClosedTab } from './closed-tabs'
import { openWorkspaceFile, type WorkspaceState } from './workspace-file'

const WORKSPACE_COLORS = [
  '#3b82f6',
  '#ef4444',
  '#22c55e',
  '#eab308',
  '#a855f7',
  '#ec4899',
  '#06b6d4',
  '#f97316',
  '#6366f1',
  '#14b8a6',
]

export const newWorkspaceId = (): string =>
  `ws-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`

/** The workspaces in the order of their making, each with its own agent manager and file service. */
export class WorkspaceList {
  records: Workspace[] = []
  activeId: string | null = null
  readonly managers = new Map<string, VellRpcManager>()
  readonly fileServices = new Map<string, FileService>()
  private nextColorIndex = 0
  private isUnsaved = false
  private closedTabs: WorkspaceState['closedTabs'] = {}
  private movedProjects: WorkspaceState['movedProjects'] = {}
  private readonly file = openWorkspaceFile(getGuiDataPath('workspaces.json'))

  constructor(private readonly createManager: () => VellRpcManager) {}

  async load(): Promise<void> {
    const stored = await this.file.read()
    if (!stored) return
    this.records = stored.workspaces
    this.activeId = stored.activeWorkspaceId
    this.closedTabs = stored.closedTabs
    this.movedProjects = stored.movedProjects
    for (const workspace of stored.workspaces) this.equip(workspace)
  }

  /** What can't be saved now is part of the next save, at the latest that of the quit. */
  async save(): Promise<void> {
    const state: WorkspaceState = {
      workspaces: this.records,
      activeWorkspaceId: this.activeId,
      closedTabs: this.closedTabs,
      movedProjects: this.movedProjects,
    }
    try {
      await this.file.write(JSON.stringify(state, null, 2))
      this.isUnsaved = false
    } catch (error) {
      this.isUnsaved = true
      appLog.error('workspaces', 'Failed to save workspaces.json', error)
    }
  }

  async saved(): Promise<void> {
    await this.file.settled()
    if (this.isUnsaved) await this.save()
  }

  find(workspaceId: string | null | undefined): Workspace | undefined {
    return this.records.find(({ id }) => id === workspaceId)
  }

  /** The one, other than that named, whose path leads to the same folder, through links or not. */
  async findLinked(path: string, exceptId?: string): Promise<Workspace | undefined> {
    const folder = await resolvedPath(path)
    const folders = new Map<Workspace, string>()
    await Promise.all(
      this.records.map(async (workspace) =>
        folders.set(workspace, await resolvedPath(workspace.path)),
      ),
    )
    // One may have been added on this very path meanwhile.
    return this.records.find(
      (workspace) =>
        workspace.id !== exceptId &&
        !workspace.sessions &&
        (pathsEqual(workspace.path, path) || pathsEqual(folders.get(workspace) ?? '', folder)),
    )
  }

  require(workspaceId: string): Workspace {
    const workspace = this.find(workspaceId)
    if (!workspace) throw new Error(t('errors.workspace.notFound', { workspaceId }))
    return workspace
  }

  /** What every new record starts with, whatever its kind. */
  newRecord(name: string, path: string, id = newWorkspaceId()) {
    const now = Date.now()
    const color = WORKSPACE_COLORS[this.nextColorIndex++ % WORKSPACE_COLORS.length] as string
    return { id, name, path, createdAt: now, lastActiveAt: now, color }
  }

  append<T extends Workspace>(workspace: T): T {
    this.records.push(workspace)
    this.equip(workspace)
    return workspace
  }

  /** `folder` is where its agents worked, with links resolved. */
  drop(workspace: Workspace, folder: string): void {
    this.records = this.records.filter(({ id }) => id !== workspace.id)
    this.closedTabs = withClosedTab(this.closedTabs, workspace, folder)
  }

  /** The user has moved a project: its conversations go with it. */
  noteMove(from: string, to: string): void {
    // Agents name a folder with its links resolved.
    for (const folder of [from, resolveRealPath(from) ?? from]) {
      this.movedProjects = { ...this.movedProjects, [pathGroupKey(folder)]: to }
    }
  }

  /** Where conversations of a workspace were held; agents name a folder with its links resolved. */
  async foldersOf({ path }: Workspace): Promise<string[]> {
    return [await resolvedPath(path), ...foldersLeadingTo(path, this.nextFolders)]
  }

  /** Where a conversation that was held in a folder goes on. */
  standingFolder(folder: string): Promise<string> {
    return standingFolder(folder, this.nextFolders)
  }

  /** A project that was moved stays so, whatever tab of its old folder is closed later. */
  private get nextFolders() {
    return { ...this.closedTabs, ...this.movedProjects }
  }

  /** Where a task shares the folder of a project, a session belongs to the one that opened it last. */
  noteSession({ workspaceId, sessionPath }: SessionRuntimeInfo): void {
    if (!sessionPath) return
    for (const workspace of this.records) {
      const { id, sessions } = workspace
      const isOwn = id === workspaceId
      if (!sessions || sessions.includes(sessionPath) === isOwn) continue
      workspace.sessions = isOwn
        ? [...sessions, sessionPath]
        : sessions.filter((path) => path !== sessionPath)
      void this.save()
    }
  }

  /** Points the workspace's file, diff and git panels at another folder. */
  replaceFileService(workspaceId: string, folder: string): void {
    this.dropFileService(workspaceId)
    this.fileServices.set(workspaceId, new FileService(folder))
  }

  dropFileService(workspaceId: string): void {
    const service = this.fileServices.get(workspaceId)
    service?.stopWatching()
    service?.stopGitWatching()
    this.fileServices.delete(workspaceId)
  }

  private equip(workspace: Workspace): void {
    const { id, path, kind } = workspace
    if (kind === 'repoSet' && workspace.linkedTask.mode === 'inPlace') workspace.sessions ??= []
    if (!this.managers.has(id)) this.managers.set(id, this.createManager())
    if (!this.fileServices.has(id)) this.replaceFileService(id, path)
  }
}
