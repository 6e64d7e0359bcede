import { t } from '../../../shared/i18n'
import { PERMISSION_MODES } from '../../../shared/settings/app-settings'
import type { AgentRpcResponse, VellStartOptions } from '../../../shared/types/agent'
import type {
  SessionRuntimeCloseResult,
  SessionRuntimeInfo,
  Workspace,
} from '../../../shared/types/workspace'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { appLog } from '../../base/app-log'
import { inspectSessionContent } from '../../sessions/session-file'
import { isWithinSessionRoots } from '../../sessions/session-roots'
import { PERMISSION_MODE_ENV } from './agent-environment'
import { bindOwnSession } from './bound-session'
import { KeptRuntimes } from './kept-runtimes'
import { readTrust } from './known-trust'
import { MAX_LIVE_SESSION_RUNTIMES, runtimesOverBudget } from './live-budget'
import { isLive, RuntimeTable, type SessionRuntimeEntry } from './runtime-table'
import { followAgentEvents, sendTaskPrompt } from './task-prompt'

const QOR_SUBAGENT_SUBSCRIPTION_LEVEL = 'progress'

export interface SessionRuntimeDeps {
  createManager(): VellRpcManager
  findWorkspace(workspaceId: string): Workspace | undefined
  activeWorkspaceId(): string | null
  activateWorkspace(workspaceId: string): void
  /** What a start needs beyond the caller's options, such as a linked task's repository map. */
  completeStartOptions(workspace: Workspace, options: VellStartOptions): Promise<VellStartOptions>
  /** Waits for a pending installation of the shipped agent. */
  agentInstalled(): Promise<unknown>
}

/** Options that are still being worked out, for which the agent must be searched. */
export type PendingOptions = VellStartOptions | Promise<VellStartOptions>

const workspaceNotFound = (workspaceId: string) =>
  new Error(t('errors.workspace.notFound', { workspaceId }))

/** One agent process for each open session tab, within a budget of live processes. */
export class SessionRuntimes {
  readonly table = new RuntimeTable()
  private readonly stopListeners = new Set<(runtimeId: string) => void>()
  readonly kept = new KeptRuntimes()
  private readonly exits = new Map<string, Promise<void>>()

  constructor(private readonly deps: SessionRuntimeDeps) {}

  create(workspaceId: string, sessionPath: string | null): SessionRuntimeEntry {
    if (sessionPath && this.table.ofPath(sessionPath)) {
      throw new Error(t('errors.session.alreadyAttached'))
    }
    this.enforceLiveBudget()
    const entry = this.table.add(this.deps.createManager(), workspaceId, sessionPath)
    followAgentEvents(this.table, entry)
    this.table.push(entry)
    return entry
  }

  activateSession(workspaceId: string, sessionPath: string): SessionRuntimeInfo {
    this.showWorkspace(workspaceId)
    const owner = this.table.ofPath(sessionPath)
    if (owner && owner.info.workspaceId !== workspaceId) {
      throw new Error(t('errors.session.attachedToDifferentWorkspace'))
    }
    const entry = owner ?? this.create(workspaceId, sessionPath)
    this.setActive(workspaceId, entry.info.runtimeId)
    return this.table.push(entry)
  }

  createNew(workspaceId: string): SessionRuntimeInfo {
    this.showWorkspace(workspaceId)
    const entry = this.create(workspaceId, null)
    this.setActive(workspaceId, entry.info.runtimeId)
    return this.table.snapshot(entry)
  }

  private showWorkspace(workspaceId: string): void {
    if (!this.deps.findWorkspace(workspaceId)) throw workspaceNotFound(workspaceId)
    if (this.deps.activeWorkspaceId() !== workspaceId) this.deps.activateWorkspace(workspaceId)
  }

  setActive(workspaceId: string, runtimeId: string | null): void {
    const previous = this.table.activeRuntimeId
    this.table.setActiveOf(workspaceId, runtimeId)
    if (this.deps.activeWorkspaceId() === workspaceId) this.table.activeRuntimeId = runtimeId
    this.pushActiveChange(previous)
  }

  /** Tells listeners which runtime is shown no longer, and which one now is. */
  pushActiveChange(previous: string | null): void {
    const { activeRuntimeId } = this.table
    const left = previous === activeRuntimeId ? undefined : this.table.get(previous)
    if (left) this.table.push(left)
    const active = this.table.get(activeRuntimeId)
    if (!active) return
    active.lastActiveAt = Date.now()
    this.table.push(active)
  }

  async start(runtimeId: string, asked: PendingOptions = {}): Promise<SessionRuntimeInfo> {
    const entry = this.require(runtimeId)
    const workspace = this.deps.findWorkspace(entry.info.workspaceId)
    if (!workspace) throw workspaceNotFound(entry.info.workspaceId)

    const { manager } = entry
    const stopsBefore = entry.stops
    const isWanted = () => this.table.has(entry) && entry.stops === stopsBefore
    if (!isLive(entry)) this.enforceLiveBudget(entry)
    entry.lastActiveAt = Date.now()
    entry.startsInFlight++
    // Read before the options are: of a change in between, the agent might know nothing.
    const trust = readTrust(workspace)
    try {
      const options = await asked
      const { sessionPath } = entry.info
      const namesFile = options.sessionPath || options.forkSessionPath
      if (namesFile || (options.continueSession && !sessionPath)) entry.appCreated = false
      const bound = bindOwnSession(sessionPath, { cwd: workspace.path, ...options })
      const complete = await this.deps.completeStartOptions(workspace, bound)
      await this.deps.agentInstalled()
      if (!isWanted()) return this.unwantedStart(entry)
      const { status } = manager.getStatus()
      if (status !== 'running' && status !== 'starting') {
        const given = complete.env?.[PERMISSION_MODE_ENV]
        const permissionMode = PERMISSION_MODES.find((mode) => mode === given)
        entry.info = { ...entry.info, permissionMode }
        entry.knownTrust = trust
      }
      await manager.start(complete)
    } finally {
      entry.startsInFlight--
    }
    if (!this.table.has(entry)) return this.unwantedStart(entry)

    if (manager.getStatus().status === 'running' && manager.getEngineKind() === 'qor') {
      const level = QOR_SUBAGENT_SUBSCRIPTION_LEVEL
      await manager.sendCommand({ type: 'set_subagent_subscription', level }).catch(() => {})
    }
    const state = await manager.sendCommand({ type: 'get_state' }).catch(() => undefined)
    if (!this.table.has(entry)) return this.unwantedStart(entry)
    return this.applyState(entry, state)
  }

  /** A tab closed or stopped while its agent was being started. */
  private unwantedStart(entry: SessionRuntimeEntry): SessionRuntimeInfo {
    if (this.table.has(entry)) return this.table.snapshot(entry)
    if (entry.manager.getStatus().status !== 'stopped') entry.manager.stop()
    return { ...this.table.snapshot(entry), active: false, closed: true }
  }

  /** The options with the engine that a start of this tab will run because of its session. */
  withSessionEngine(runtimeId: string | undefined, options: VellStartOptions): VellStartOptions {
    const { engine } = bindOwnSession(this.table.get(runtimeId)?.info.sessionPath ?? null, options)
    return engine ? { ...options, engine } : options
  }

  private applyState(
    entry: SessionRuntimeEntry,
    reply: AgentRpcResponse | undefined,
  ): SessionRuntimeInfo {
    const data = (reply?.data ?? {}) as { sessionFile?: unknown; sessionId?: unknown }
    const { runtimeId } = entry.info
    if (typeof data.sessionFile === 'string' && data.sessionFile !== entry.info.sessionPath) {
      const owner = this.table.ofPath(data.sessionFile)
      if (owner && owner !== entry) {
        appLog.warn(
          'workspaces',
          `Session ${data.sessionFile} already belongs to runtime ${owner.info.runtimeId}; stopped runtime ${runtimeId} instead of taking the session over`,
        )
        this.stop(runtimeId)
        this.table.setActivity(entry, 'failed')
        return this.table.snapshot(entry)
      }
      this.table.movePath(entry, data.sessionFile)
    }
    if (typeof data.sessionId === 'string') {
      entry.info = { ...entry.info, sessionId: data.sessionId }
    }
    return this.table.push(entry)
  }

  async restart(
    runtimeId: string,
    options?: PendingOptions,
    { keepActivity = false } = {},
  ): Promise<SessionRuntimeInfo> {
    this.require(runtimeId)
    this.stop(runtimeId, { keepTeam: true, keepActivity })
    return this.start(runtimeId, options)
  }

  async refresh(runtimeId: string): Promise<SessionRuntimeInfo | null> {
    const entry = this.table.get(runtimeId)
    if (!entry) return null
    const reply = await entry.manager.sendCommand({ type: 'get_state' })
    return this.table.has(entry) ? this.applyState(entry, reply) : null
  }

  /** An idle agent that is stopped unasked keeps its activity: how its last turn ended is still news. */
  stop(runtimeId: string, { keepTeam = false, keepActivity = false } = {}): void {
    const entry = this.table.get(runtimeId)
    if (!entry) return
    entry.stops++
    this.table.noteAgentEnd(entry)
    if (!keepActivity) entry.info = { ...entry.info, activity: null }
    this.table.push(entry)
    entry.manager.stop()
    if (!keepTeam) this.announceStop(runtimeId)
  }

  async close(runtimeId: string): Promise<SessionRuntimeCloseResult | null> {
    const inspected = this.table.get(runtimeId)
    if (!inspected) return null
    const empty = await isEmptySession(inspected.info.sessionPath)
    // The tab may have been closed twice, or its agent may have moved to another file meanwhile.
    const entry = this.table.get(runtimeId)
    if (!entry) return null

    const { workspaceId, sessionPath } = entry.info
    const wasActive = this.table.activeRuntimeId === runtimeId
    const wasShown = this.table.activeIdOf(workspaceId) === runtimeId
    const replacement = wasActive ? this.replacementFor(entry) : undefined
    const replacementId = replacement?.info.runtimeId ?? null

    this.retire(entry)
    if (wasShown) this.table.setActiveOf(workspaceId, replacementId)
    if (wasActive) this.table.activeRuntimeId = replacementId
    this.announceStop(runtimeId)
    this.table.announce({
      ...this.table.snapshot(entry),
      activity: null,
      active: false,
      closed: true,
    })
    if (replacement) this.table.push(replacement)
    return {
      runtimeId,
      workspaceId,
      sessionPath,
      replacementSessionPath: replacement?.info.sessionPath ?? null,
      empty,
      appCreated: entry.appCreated,
      deleted: false,
    }
  }

  private replacementFor(entry: SessionRuntimeEntry): SessionRuntimeEntry | undefined {
    const others = this.table
      .all(entry.info.workspaceId)
      .filter((other) => other !== entry)
      .reverse()
    return others.find((other) => other.info.sessionPath) ?? others[0]
  }

  /** Takes a runtime off the table and ends its agent; `exited` tells when that is over. */
  retire(entry: SessionRuntimeEntry): Promise<void> {
    const { runtimeId } = entry.info
    entry.stops++
    entry.info = { ...entry.info, activity: null }
    this.table.remove(entry)
    const exit = entry.manager.stopAndWait().then(() => {
      this.exits.delete(runtimeId)
    })
    this.exits.set(runtimeId, exit)
    return exit
  }

  /** The same for every runtime of a workspace that goes. */
  async retireAll(workspaceId: string): Promise<void> {
    const exits = this.table.all(workspaceId).map((entry) => {
      const { runtimeId } = entry.info
      if (this.table.activeRuntimeId === runtimeId) this.table.activeRuntimeId = null
      const exit = this.retire(entry)
      this.announceStop(runtimeId)
      return exit
    })
    this.table.setActiveOf(workspaceId, null)
    await Promise.all(exits)
  }

  /** Settles once a closed runtime's agent has ended and can write its session file no more. */
  exited(runtimeId: string): Promise<void> {
    return this.exits.get(runtimeId) ?? Promise.resolve()
  }

  /**
   * Whether a closed tab left a file of ours without any content. Judged when the agent
   * has exited, so that a message written at the last moment is kept.
   */
  async isDisposableSessionFile(closed: SessionRuntimeCloseResult): Promise<boolean> {
    await this.exited(closed.runtimeId)
    const { sessionPath } = closed
    if (!closed.appCreated || !sessionPath || !isWithinSessionRoots(sessionPath)) return false
    return !this.table.ofPath(sessionPath) && (await inspectSessionContent(sessionPath)) === 'empty'
  }

  async pruneEmpty(): Promise<SessionRuntimeCloseResult[]> {
    const isIdle = (entry: SessionRuntimeEntry | undefined): entry is SessionRuntimeEntry =>
      entry !== undefined &&
      entry.info.runtimeId !== this.table.activeRuntimeId &&
      entry.info.sessionPath !== null &&
      entry.info.activity === null &&
      !entry.manager.owesAnswer &&
      !this.kept.has(entry.info.runtimeId) &&
      entry.startsInFlight === 0 &&
      entry.manager.getStatus().status !== 'starting'

    const closed: SessionRuntimeCloseResult[] = []
    for (const { info } of this.table.all().filter(isIdle)) {
      if (!(await isEmptySession(info.sessionPath))) continue
      if (!isIdle(this.table.get(info.runtimeId))) continue
      const result = await this.close(info.runtimeId)
      if (result) closed.push(result)
    }
    return closed
  }

  async runTask(runtimeId: string, text: string, start: () => Promise<unknown>): Promise<void> {
    const entry = this.require(runtimeId)
    const task = { text, isSent: false }
    const isWaiting = () => this.table.has(entry) && entry.waitingTask === task
    entry.waitingTask = task
    this.table.setActivity(entry, 'working')
    try {
      await start()
      if (!isWaiting()) return
      task.isSent = true
      await this.prompt(runtimeId, text)
    } catch {
      if (isWaiting()) this.table.setActivity(entry, 'failed')
    }
  }

  withdrawTask(runtimeId: string): boolean {
    const entry = this.table.get(runtimeId)
    if (entry?.waitingTask?.isSent !== false) return false
    this.table.setActivity(entry, null)
    return true
  }

  prompt(runtimeId: string, message: string): Promise<string | null> {
    return sendTaskPrompt(this.table, this.require(runtimeId), message)
  }

  setActivity(runtimeId: string, activity: SessionRuntimeInfo['activity']): void {
    const entry = this.table.get(runtimeId)
    if (entry) this.table.setActivity(entry, activity)
  }

  /** The session file is for the case that the workspace has no tab yet. */
  async startForWorkspace(
    workspaceId: string,
    options?: PendingOptions,
    sessionPath: string | null = null,
  ): Promise<void> {
    if (!this.deps.findWorkspace(workspaceId)) throw workspaceNotFound(workspaceId)
    let entry = this.table.ofWorkspace(workspaceId)
    if (!entry) {
      entry = this.create(workspaceId, sessionPath)
      const { runtimeId } = entry.info
      this.table.setActiveOf(workspaceId, runtimeId)
      if (this.deps.activeWorkspaceId() === workspaceId) this.table.activeRuntimeId = runtimeId
    }
    await this.start(entry.info.runtimeId, options)
  }

  onStopped(listener: (runtimeId: string) => void): () => void {
    this.stopListeners.add(listener)
    return () => this.stopListeners.delete(listener)
  }

  announceStop(runtimeId: string): void {
    for (const listener of [...this.stopListeners]) listener(runtimeId)
  }

  private enforceLiveBudget(incoming?: SessionRuntimeEntry): void {
    const { table } = this
    const spared = (entry: SessionRuntimeEntry) => this.kept.has(entry.info.runtimeId)
    for (const { info } of runtimesOverBudget(
      table.all(),
      table.activeRuntimeId,
      incoming,
      spared,
    )) {
      appLog.info(
        'workspaces',
        `Stopped idle session runtime ${info.runtimeId} to stay within ${MAX_LIVE_SESSION_RUNTIMES} live Vell processes`,
      )
      this.stop(info.runtimeId, { keepActivity: true })
    }
  }

  private require(runtimeId: string): SessionRuntimeEntry {
    const entry = this.table.get(runtimeId)
    if (!entry) throw new Error(t('errors.session.runtimeNotFound', { runtimeId }))
    return entry
  }
}

const isEmptySession = async (sessionPath: string | null): Promise<boolean> =>
  sessionPath === null || (await inspectSessionContent(sessionPath)) === 'empty'
