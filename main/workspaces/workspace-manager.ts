import { existsSync } from 'node:fs'
import { t } from '../../shared/i18n'
import { baseName, pathsEqual } from '../../shared/paths'
import type { VellStartOptions } from '../../shared/types/agent'
import type { FileChangeEvent } from '../../shared/types/files'
import type { RepoSet } from '../../shared/types/git'
import type {
  CreateTabOptions,
  LinkedTaskMode,
  SessionRuntimeInfo,
  Workspace,
  WorkspaceRemoveResult,
} from '../../shared/types/workspace'
import { awaitVellAgentInstalled } from '../agent/install/shipped-release'
import { agentExtensionPath } from '../agent/resources'
import { VellRpcManager } from '../agent/run/process-manager'
import { exists } from '../base/exists'
import { resolvedPath } from '../base/real-path'
import { canEnter, expectAnswer } from '../base/silent-drive'
import type { FileService } from '../files/file-service'
import { withWorkspaceRepositories } from '../git/workspace-lock'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { LinkedTasks } from './list/linked-tasks'
import { WorkspaceList } from './list/workspace-list'
import { WorkspaceWatchers } from './list/workspace-watchers'
import { createWorktreeWorkspace, reconnectWorktrees, removeWorktree } from './list/worktree-tabs'
import { AgentManagers, type ManagerListener } from './runtimes/agent-managers'
import { trustChange } from './runtimes/known-trust'
import type { SessionRuntimeEntry } from './runtimes/runtime-table'
import { type PendingOptions, SessionRuntimes } from './runtimes/session-runtimes'

/** The open folders and their agents: the one door for everything that needs either. */
export class WorkspaceManager {
  private readonly managers = new AgentManagers(
    () => new VellRpcManager(),
    () => this.allManagers(),
  )
  private readonly list = new WorkspaceList(() => this.managers.create())
  private readonly runtimes = new SessionRuntimes({
    createManager: () => this.managers.create(),
    findWorkspace: (id) => this.list.find(id),
    activeWorkspaceId: () => this.list.activeId,
    activateWorkspace: (id) => void this.setActiveWorkspace(id),
    completeStartOptions: (workspace, options) =>
      this.linkedTasks.completeStartOptions(workspace, options),
    agentInstalled: awaitVellAgentInstalled,
  })
  private readonly watchers = new WorkspaceWatchers({
    activeWorkspaceId: () => this.list.activeId,
    fileService: (id) => this.list.fileServices.get(id ?? ''),
  })
  private readonly linkedTasks: LinkedTasks
  private readonly removals = new Map<string, Promise<WorkspaceRemoveResult>>()
  private readonly activeListeners: ((workspaceId: string | null) => void)[] = []
  private readonly closingListeners: ((workspaceId: string) => Promise<void>)[] = []
  private readonly removedListeners: ((workspaceId: string) => void)[] = []

  constructor(resolveAgentResource = agentExtensionPath) {
    const isTrusted = (folder: string) => workspaceTrustStore.isTrusted(folder)
    this.linkedTasks = new LinkedTasks(this.list, this.watchers, isTrusted, resolveAgentResource)
    this.onSessionRuntime((tab) => this.list.noteSession(tab))
  }

  async initialize(): Promise<void> {
    await this.list.load()
    this.watchers.update()
  }

  // Workspaces

  getWorkspaces(): Workspace[] {
    return [...this.list.records].sort((a, b) => b.lastActiveAt - a.lastActiveAt)
  }

  getWorkspace(workspaceId: string): Workspace | null {
    return this.list.find(workspaceId) ?? null
  }

  getActiveWorkspace(): Workspace | null {
    return this.list.find(this.list.activeId) ?? null
  }

  requireActiveWorkspace(): Workspace {
    const workspace = this.getActiveWorkspace()
    if (!workspace) throw new Error(t('errors.workspace.noneActive'))
    return workspace
  }

  /** Where a conversation that was held in a folder goes on. */
  standingFolder(folder: string): Promise<string> {
    return this.list.standingFolder(folder)
  }

  /** Where conversations of a workspace were held. */
  foldersOf(workspace: Workspace): Promise<string[]> {
    return this.list.foldersOf(workspace)
  }

  getActiveWorkspaceId(): string | null {
    return this.list.activeId
  }

  async createWorkspace(name: string, path: string): Promise<Workspace> {
    const open = this.list.records.find((one) => !one.sessions && pathsEqual(one.path, path))
    if (open) return this.setActiveWorkspace(open.id)
    const folder = await this.list.standingFolder(path)
    // Two projects on one folder would keep each other from its sessions.
    const linked = await this.list.findLinked(folder)
    if (linked) return linked
    const ownName = folder === path ? name : baseName(folder)
    const workspace = this.list.append({ ...this.list.newRecord(ownName, folder), kind: 'folder' })
    if (!this.list.activeId) {
      this.list.activeId = workspace.id
      this.announceActive()
    }
    await this.list.save()
    return workspace
  }

  setActiveWorkspace(workspaceId: string): Workspace {
    const workspace = this.list.require(workspaceId)
    const changed = this.list.activeId !== workspaceId
    const previousRuntime = this.runtimes.table.activeRuntimeId
    workspace.lastActiveAt = Date.now()
    this.list.activeId = workspaceId
    this.runtimes.table.activeRuntimeId = this.runtimes.table.activeIdOf(workspaceId)
    void this.list.save()
    if (changed) this.announceActive()
    this.runtimes.pushActiveChange(previousRuntime)
    return workspace
  }

  async renameWorkspace(workspaceId: string, name: string): Promise<void> {
    this.list.require(workspaceId).name = name
    await this.list.save()
  }

  /** Answers the workspace that has the folder already, and then changes nothing. */
  async changeWorkspacePath(workspaceId: string, newPath: string): Promise<Workspace | null> {
    await expectAnswer(newPath)
    const hasMoved = (await canEnter(this.list.require(workspaceId).path)) === false
    const owner = await this.list.findLinked(newPath, workspaceId)
    const workspace = this.list.require(workspaceId)
    if (workspace.kind === 'worktree') {
      throw new Error(t('errors.workspace.managedWorktreeCannotChangeFolder'))
    }
    if (workspace.kind === 'repoSet') {
      throw new Error(t('errors.workspace.repoSetCannotChangeFolder'))
    }
    if (!existsSync(newPath)) {
      throw new Error(t('errors.workspace.folderMissing', { path: newPath }))
    }
    if (owner) return owner
    if (hasMoved) this.list.noteMove(workspace.path, newPath)
    workspace.path = newPath
    this.list.managers.get(workspaceId)?.stop()
    for (const { info } of this.runtimes.table.all(workspaceId)) this.runtimes.stop(info.runtimeId)
    this.list.replaceFileService(workspaceId, newPath)
    if (this.list.activeId === workspaceId) this.watchers.reattach()
    await this.list.save()
    if (hasMoved) await reconnectWorktrees(this.list, workspace)
    return null
  }

  /** Asked again while it is under way, it answers the same. */
  removeWorkspace(workspaceId: string): Promise<WorkspaceRemoveResult> {
    const known = this.removals.get(workspaceId)
    if (known) return known
    const remove = () => this.remove(workspaceId)
    // No worktree may go from under a running commit or push.
    const hasCheckouts = this.list.find(workspaceId)?.kind !== 'folder'
    const work = hasCheckouts ? withWorkspaceRepositories(workspaceId, remove) : remove()
    const removal = work.finally(() => this.removals.delete(workspaceId))
    this.removals.set(workspaceId, removal)
    return removal
  }

  private async remove(workspaceId: string): Promise<WorkspaceRemoveResult> {
    const workspace = this.list.require(workspaceId)
    await this.endProgramsOf(workspaceId)
    this.list.dropFileService(workspaceId)
    const folder = await resolvedPath(workspace.path)
    const result = await this.removeCheckouts(workspace)
    // Until now the user could still open a session or a terminal in it.
    await this.endProgramsOf(workspaceId)

    this.list.drop(workspace, folder)
    const wasActive = this.list.activeId === workspaceId
    if (wasActive) {
      this.list.activeId = this.list.records[0]?.id ?? null
      this.runtimes.table.activeRuntimeId = this.runtimes.table.activeIdOf(this.list.activeId)
      this.announceActive()
      this.runtimes.pushActiveChange(null)
    }
    for (const listener of this.removedListeners) listener(workspaceId)
    await this.list.save()
    return result
  }

  /** Waits for them to exit, so that nothing holds the folder when its worktree goes. */
  private async endProgramsOf(workspaceId: string): Promise<void> {
    const manager = this.list.managers.get(workspaceId)
    this.list.managers.delete(workspaceId)
    await Promise.all([
      manager?.stopAndWait(),
      this.runtimes.retireAll(workspaceId),
      ...this.closingListeners.map((listener) => listener(workspaceId)),
    ])
  }

  private async removeCheckouts(workspace: Workspace): Promise<WorkspaceRemoveResult> {
    if (workspace.kind === 'worktree') return removeWorktree(workspace)
    if (workspace.kind === 'repoSet') return this.linkedTasks.remove(workspace)
    return {}
  }

  async activeWorkspacePathExists(): Promise<boolean> {
    const active = this.getActiveWorkspace()
    if (!active) return false
    await expectAnswer(active.path)
    return exists(active.path)
  }

  onActiveWorkspaceChanged(listener: (workspaceId: string | null) => void): void {
    this.activeListeners.push(listener)
  }

  /** Called, maybe twice, before a workspace is removed, which waits for the answer. */
  onWorkspaceClosing(listener: (workspaceId: string) => Promise<void>): void {
    this.closingListeners.push(listener)
  }

  onWorkspaceRemoved(listener: (workspaceId: string) => void): void {
    this.removedListeners.push(listener)
  }

  private announceActive(): void {
    this.watchers.update()
    for (const listener of this.activeListeners) listener(this.list.activeId)
  }

  // Files

  getFileService(workspaceId: string): FileService | null {
    return this.list.fileServices.get(workspaceId) ?? null
  }

  getActiveFileService(): FileService | null {
    return this.getFileService(this.list.activeId ?? '')
  }

  getPanelRoot(workspaceId: string): string | null {
    const workspace = this.list.find(workspaceId)
    if (!workspace) return null
    return this.linkedTasks.focusedRepo(workspace)?.workPath ?? workspace.path
  }

  getActivePanelRoot(): string | null {
    return this.getPanelRoot(this.list.activeId ?? '')
  }

  setFileWatchDemand(demanded: boolean): void {
    this.watchers.setDemand(demanded)
  }

  getWatchedWorkspaceId(): string | null {
    return this.watchers.watchingWorkspaceId
  }

  onFileChange(listener: (event: FileChangeEvent) => void): void {
    this.watchers.onFileChange(listener)
  }

  // Worktrees and linked tasks

  createWorktreeWorkspace(options: CreateTabOptions = {}): Promise<Workspace> {
    return createWorktreeWorkspace(this.list, options)
  }

  createLinkedTaskWorkspace(set: RepoSet, options: { mode: LinkedTaskMode; name?: string }) {
    return this.linkedTasks.create(set, options)
  }

  addRepoToLinkedTask(workspaceId: string, folder: string) {
    return this.linkedTasks.addRepo(workspaceId, folder)
  }

  async updateRepoMap(workspace: Workspace): Promise<void> {
    if (workspace.kind === 'repoSet') await this.linkedTasks.updateRepoMap(workspace)
  }

  focusLinkedRepo(workspaceId: string, name: string): void {
    this.linkedTasks.focus(workspaceId, name)
  }

  focusedRepo(workspace: Workspace) {
    return this.linkedTasks.focusedRepo(workspace)
  }

  getLinkedTaskStatus(workspaceId: string) {
    return this.linkedTasks.status(workspaceId)
  }

  // Session runtimes

  createSessionRuntime(workspaceId: string, sessionPath: string | null): SessionRuntimeInfo {
    return this.runtimes.table.snapshot(this.runtimes.create(workspaceId, sessionPath))
  }

  activateSession(workspaceId: string, sessionPath: string): SessionRuntimeInfo {
    return this.runtimes.activateSession(workspaceId, sessionPath)
  }

  createNewSessionRuntime(workspaceId: string): SessionRuntimeInfo {
    return this.runtimes.createNew(workspaceId)
  }

  setActiveRuntime(workspaceId: string, runtimeId: string | null): void {
    this.runtimes.setActive(workspaceId, runtimeId)
  }

  startSessionRuntime(runtimeId: string, options?: PendingOptions): Promise<SessionRuntimeInfo> {
    return this.runtimes.start(runtimeId, options)
  }

  withSessionEngine(runtimeId: string | undefined, options: VellStartOptions): VellStartOptions {
    return this.runtimes.withSessionEngine(runtimeId, options)
  }

  restartSessionRuntime(
    runtimeId: string,
    options?: PendingOptions,
    keep?: { keepActivity?: boolean },
  ): Promise<SessionRuntimeInfo> {
    return this.runtimes.restart(runtimeId, options, keep)
  }

  refreshSessionRuntime(runtimeId: string): Promise<SessionRuntimeInfo | null> {
    return this.runtimes.refresh(runtimeId)
  }

  stopSessionRuntime(runtimeId: string, options?: { keepTeam?: boolean }): void {
    this.runtimes.stop(runtimeId, options)
  }

  closeSessionRuntime(runtimeId: string) {
    return this.runtimes.close(runtimeId)
  }

  /** Settles once a closed runtime's agent can write its session file no more. */
  sessionRuntimeExited(runtimeId: string): Promise<void> {
    return this.runtimes.exited(runtimeId)
  }

  isDisposableSessionFile: SessionRuntimes['isDisposableSessionFile'] = (closed) =>
    this.runtimes.isDisposableSessionFile(closed)

  pruneEmptySessionRuntimes() {
    return this.runtimes.pruneEmpty()
  }

  /**
   * Spares runtimes from the limit on live agents, from the tidying of empty tabs and, unless their
   * work survives it, from the restart of outdated agents. Each call adds to the others.
   */
  keepRuntimes(isKept: (runtimeId: string) => boolean, { survivesRestart = false } = {}): void {
    this.runtimes.kept.add({ isKept, survivesRestart })
  }

  /** Whether its agent runs something beside the conversation that a restart would end. */
  hasBackgroundWork(runtimeId: string): boolean {
    return this.runtimes.kept.hasBackgroundWork(runtimeId)
  }

  /**
   * Starts a tab's agent with a task. The tab counts as working from now on; a task that ends before any
   * run is given back.
   */
  runSessionTask(runtimeId: string, task: string, start: () => Promise<unknown>): Promise<void> {
    return this.runtimes.runTask(runtimeId, task, start)
  }

  /** Gives back a task whose agent still starts. False when the agent has it already, or there is none. */
  withdrawSessionTask(runtimeId: string): boolean {
    return this.runtimes.withdrawTask(runtimeId)
  }

  promptSessionRuntime(runtimeId: string, message: string): Promise<string | null> {
    return this.runtimes.prompt(runtimeId, message)
  }

  setSessionRuntimeActivity(runtimeId: string, activity: SessionRuntimeInfo['activity']): void {
    this.runtimes.setActivity(runtimeId, activity)
  }

  startVellForWorkspace(
    workspaceId: string,
    options?: PendingOptions,
    sessionPath?: string,
  ): Promise<void> {
    return this.runtimes.startForWorkspace(workspaceId, options, sessionPath)
  }

  stopVellForWorkspace(workspaceId: string): void {
    const runtimeId = this.runtimes.table.activeIdOf(workspaceId)
    if (runtimeId) this.runtimes.stop(runtimeId)
    else this.list.managers.get(workspaceId)?.stop()
  }

  getSessionRuntimes(workspaceId?: string): SessionRuntimeInfo[] {
    return this.runtimes.table.all(workspaceId).map((entry) => this.runtimes.table.snapshot(entry))
  }

  getSessionRuntime(runtimeId: string | null): SessionRuntimeInfo | null {
    return this.snapshot(this.runtimes.table.get(runtimeId))
  }

  /** The mode that a tab's agent was started with. */
  permissionModeOf(runtimeId: string): string | null {
    return this.runtimes.table.get(runtimeId)?.info.permissionMode ?? null
  }

  /** What the user has done about the workspace's trust since a tab's agent was started. */
  trustChangeOf(runtimeId: string): 'granted' | 'withdrawn' | null {
    const entry = this.runtimes.table.get(runtimeId)
    return entry ? trustChange(entry.knownTrust) : null
  }

  getWorkspaceSessionRuntime(workspaceId: string): SessionRuntimeInfo | null {
    return this.snapshot(this.runtimes.table.ofWorkspace(workspaceId))
  }

  getSessionRuntimeForPath(sessionPath: string): SessionRuntimeInfo | null {
    return this.snapshot(this.runtimes.table.ofPath(sessionPath))
  }

  private snapshot(entry: SessionRuntimeEntry | undefined): SessionRuntimeInfo | null {
    return entry ? this.runtimes.table.snapshot(entry) : null
  }

  // Agent managers

  getSessionManager(runtimeId: string): VellRpcManager | null {
    return this.runtimes.table.get(runtimeId)?.manager ?? null
  }

  /** By the agent's own id of the session. */
  getVellManagerForSession(workspaceId: string, sessionId: string): VellRpcManager | null {
    const entries = this.runtimes.table.all(workspaceId)
    return entries.find(({ info }) => info.sessionId === sessionId)?.manager ?? null
  }

  getVellManager(workspaceId: string): VellRpcManager | null {
    const runtimeId = this.runtimes.table.activeIdOf(workspaceId)
    return runtimeId
      ? this.getSessionManager(runtimeId)
      : (this.list.managers.get(workspaceId) ?? null)
  }

  getActiveVellManager(): VellRpcManager | null {
    return this.list.activeId ? this.getVellManager(this.list.activeId) : null
  }

  requireActiveVellManager(): VellRpcManager {
    const manager = this.getActiveVellManager()
    if (!manager) throw new Error('No active workspace or Vell not running')
    return manager
  }

  workspaceIdFor(manager: VellRpcManager): string | null {
    for (const [workspaceId, own] of this.list.managers) if (own === manager) return workspaceId
    return this.runtimes.table.ofManager(manager)?.info.workspaceId ?? null
  }

  runtimeIdFor(manager: VellRpcManager): string | null {
    return this.runtimes.table.ofManager(manager)?.info.runtimeId ?? this.workspaceIdFor(manager)
  }

  sessionPathFor(manager: VellRpcManager): string | null {
    return this.runtimes.table.ofManager(manager)?.info.sessionPath ?? null
  }

  private allManagers(): VellRpcManager[] {
    const ofRuntimes = this.runtimes.table.all().map(({ manager }) => manager)
    return [...this.list.managers.values(), ...ofRuntimes]
  }

  onVellManager(listener: ManagerListener): void {
    this.managers.onVellManager(listener)
  }

  onSessionRuntime(listener: (info: SessionRuntimeInfo) => void): void {
    this.runtimes.table.onChange(listener)
  }

  onSessionRuntimeStopped(listener: (runtimeId: string) => void): () => void {
    return this.runtimes.onStopped(listener)
  }

  /** Settles once the list on disk is the one shown. */
  saved(): Promise<void> {
    return this.list.saved()
  }

  /** Asks every agent to end, without waiting; the quit sees to those that don't. */
  stopAll(): void {
    const managers = this.allManagers()
    this.runtimes.table.clear()
    for (const manager of managers) manager.stop()
    for (const id of [...this.list.fileServices.keys()]) this.list.dropFileService(id)
    this.list.managers.clear()
    this.watchers.stop()
  }
}
