import { isBusy, isWorking } from '../../../shared/agent/activity'
import { pathGroupKey } from '../../../shared/paths'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import type { VellRpcManager } from '../../agent/run/process-manager'
import type { KnownTrust } from './known-trust'

export interface SessionRuntimeEntry {
  readonly manager: VellRpcManager
  lastActiveAt: number
  /** Whether the session file the agent writes for this tab is the application's to clean up. */
  appCreated: boolean
  agentRunStarts: number
  /** The count of runs when a task prompt was sent whose outcome the engine reports by itself. */
  runlessPromptRuns: number | null
  /** The task that the tab was launched with, until its agent has taken it up. */
  waitingTask: { text: string; isSent: boolean } | null
  /** Grows at every stop, so that a start that still waits knows it is no longer wanted. */
  stops: number
  /** Starts under way, also while they still wait for what the agent needs. */
  startsInFlight: number
  /** As its agent was told at its start. */
  knownTrust: KnownTrust
  info: SessionRuntimeInfo
}

const newRuntimeId = () => `rt-${Date.now()}-${Math.random().toString(36).slice(2, 9)}`

export const isLive = (entry: SessionRuntimeEntry): boolean => {
  const { status } = entry.manager.getStatus()
  return status === 'starting' || status === 'running' || entry.startsInFlight > 0
}

/** The open session tabs: who they are, which file each holds, which one is shown. */
export class RuntimeTable {
  /** In creation order. */
  private readonly entries = new Map<string, SessionRuntimeEntry>()
  private readonly bySessionPath = new Map<string, string>()
  private readonly activeByWorkspace = new Map<string, string>()
  private readonly listeners: ((info: SessionRuntimeInfo) => void)[] = []
  activeRuntimeId: string | null = null

  add(
    manager: VellRpcManager,
    workspaceId: string,
    sessionPath: string | null,
  ): SessionRuntimeEntry {
    const runtimeId = newRuntimeId()
    const entry: SessionRuntimeEntry = {
      manager,
      lastActiveAt: Date.now(),
      appCreated: sessionPath === null,
      agentRunStarts: 0,
      runlessPromptRuns: null,
      waitingTask: null,
      stops: 0,
      startsInFlight: 0,
      knownTrust: new Map(),
      info: {
        ...manager.getStatus(),
        runtimeId,
        workspaceId,
        sessionPath,
        sessionId: null,
        activity: null,
        active: false,
      },
    }
    this.entries.set(runtimeId, entry)
    if (sessionPath) this.bySessionPath.set(pathGroupKey(sessionPath), runtimeId)
    return entry
  }

  remove({ info }: SessionRuntimeEntry): void {
    if (info.sessionPath) this.releasePath(info.sessionPath, info.runtimeId)
    this.entries.delete(info.runtimeId)
  }

  get(runtimeId: string | null | undefined): SessionRuntimeEntry | undefined {
    return runtimeId ? this.entries.get(runtimeId) : undefined
  }

  has(entry: SessionRuntimeEntry): boolean {
    return this.entries.get(entry.info.runtimeId) === entry
  }

  all(workspaceId?: string): SessionRuntimeEntry[] {
    const entries = [...this.entries.values()]
    return workspaceId === undefined
      ? entries
      : entries.filter((entry) => entry.info.workspaceId === workspaceId)
  }

  ofManager(manager: VellRpcManager): SessionRuntimeEntry | undefined {
    for (const entry of this.entries.values()) if (entry.manager === manager) return entry
    return undefined
  }

  ofPath(sessionPath: string): SessionRuntimeEntry | undefined {
    return this.get(this.bySessionPath.get(pathGroupKey(sessionPath)))
  }

  ofWorkspace(workspaceId: string): SessionRuntimeEntry | undefined {
    return this.get(this.activeByWorkspace.get(workspaceId))
  }

  activeIdOf(workspaceId: string | null): string | null {
    return (workspaceId && this.activeByWorkspace.get(workspaceId)) || null
  }

  setActiveOf(workspaceId: string, runtimeId: string | null): void {
    if (runtimeId) this.activeByWorkspace.set(workspaceId, runtimeId)
    else this.activeByWorkspace.delete(workspaceId)
  }

  /** Moves a runtime to the session file that its agent now writes. */
  movePath(entry: SessionRuntimeEntry, sessionPath: string): void {
    const { runtimeId, sessionPath: old } = entry.info
    if (old) this.releasePath(old, runtimeId)
    this.bySessionPath.set(pathGroupKey(sessionPath), runtimeId)
    entry.info = { ...entry.info, sessionPath }
  }

  private releasePath(sessionPath: string, runtimeId: string): void {
    const key = pathGroupKey(sessionPath)
    if (this.bySessionPath.get(key) === runtimeId) this.bySessionPath.delete(key)
  }

  snapshot(entry: SessionRuntimeEntry): SessionRuntimeInfo {
    return {
      ...entry.info,
      ...entry.manager.getStatus(),
      owesAnswer: entry.manager.owesAnswer,
      active: entry.info.runtimeId === this.activeRuntimeId,
    }
  }

  push(entry: SessionRuntimeEntry): SessionRuntimeInfo {
    entry.info = this.snapshot(entry)
    const { waitingTask, info } = entry
    const isOver = !isWorking(info)
    if (isOver) entry.waitingTask = null
    const isReturned = isOver && waitingTask && info.activity !== 'completed'
    this.announce(isReturned ? { ...info, returnedTask: waitingTask.text } : info)
    return entry.info
  }

  announce(info: SessionRuntimeInfo): void {
    for (const listener of this.listeners) listener(info)
  }

  onChange(listener: (info: SessionRuntimeInfo) => void): void {
    this.listeners.push(listener)
    for (const entry of this.entries.values()) listener(this.snapshot(entry))
  }

  setActivity(entry: SessionRuntimeEntry, activity: SessionRuntimeInfo['activity']): void {
    const before = entry.info.activity
    if (before === activity) return
    const now = Date.now()
    entry.lastActiveAt = now
    entry.info = {
      ...entry.info,
      activity,
      ...(isWorking({ activity }) && !isWorking({ activity: before }) && { workingSince: now }),
    }
    this.push(entry)
  }

  /** To be called when its agent ends, while its activity still tells what it was doing. */
  noteAgentEnd(entry: SessionRuntimeEntry): void {
    if (isBusy(this.snapshot(entry))) entry.info = { ...entry.info, wasCutShort: true }
  }

  clear(): void {
    this.entries.clear()
    this.bySessionPath.clear()
    this.activeByWorkspace.clear()
    this.activeRuntimeId = null
  }
}
