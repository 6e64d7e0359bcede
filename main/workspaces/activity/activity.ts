import type { PendingPromptCounts, VellStatus } from '../../../shared/types/agent'
import type { WorkspaceActivity, WorkspaceActivityMap } from '../../../shared/types/workspace'

/** The session that an agent process works on, as far as it is known. */
export interface ActivityTarget {
  sessionPath?: string
  runtimeId?: string
}

export interface ActivityNotice extends ActivityTarget {
  workspaceId: string
  kind: TurnOutcome | 'needs-approval'
}

export type TurnOutcome = 'completed' | 'failed'

interface Signal {
  workspaceId: string
  turnActive: boolean
  outcome: TurnOutcome | null
  outcomeAt: number
  /** The agent itself was lost, which the next one makes up for. */
  hasLostAgent: boolean
  /** The process stopped during a turn; its exit, if it crashed, is still to come. */
  stoppedMidTurn: boolean
}

export interface ActivityTrackerDeps {
  getActiveWorkspaceId(): string | null
  now(): number
  onChange(map: WorkspaceActivityMap): void
  onNotify(notice: ActivityNotice): void
  /** No agent of the workspace waits for the user any more. */
  onAnswered(workspaceId: string): void
}

export type WorkspaceActivityTracker = ReturnType<typeof createWorkspaceActivityTracker>

/** Sums up what the agents of each workspace do, and says when the user may want to know. */
export function createWorkspaceActivityTracker(deps: ActivityTrackerDeps) {
  const signals = new Map<string, Signal>()
  let pendingByWorkspace = new Map<string, number>()
  const derived = new Map<string, WorkspaceActivity>()

  const getMap = (): WorkspaceActivityMap =>
    Object.fromEntries([...derived].map(([id, activity]) => [id, { ...activity }]))

  function signalFor(workspaceId: string, { runtimeId, sessionPath }: ActivityTarget): Signal {
    const key = runtimeId ?? sessionPath ?? workspaceId
    const known = signals.get(key)
    if (known) return known
    const general = signals.get(workspaceId)
    const signal =
      general?.workspaceId === workspaceId
        ? general
        : {
            workspaceId,
            turnActive: false,
            outcome: null,
            outcomeAt: 0,
            hasLostAgent: false,
            stoppedMidTurn: false,
          }
    if (signal === general) signals.delete(workspaceId)
    signals.set(key, signal)
    return signal
  }

  function stateOf(workspaceId: string): WorkspaceActivity['state'] | null {
    if (pendingByWorkspace.has(workspaceId)) return 'needs-approval'
    const own = [...signals.values()].filter((signal) => signal.workspaceId === workspaceId)
    if (own.some(({ turnActive }) => turnActive)) return 'working'
    const [latest] = own.filter(({ outcome }) => outcome).sort((a, b) => b.outcomeAt - a.outcomeAt)
    return latest?.outcome ?? null
  }

  function recompute(): void {
    const workspaceIds = new Set([
      ...[...signals.values()].map(({ workspaceId }) => workspaceId),
      ...pendingByWorkspace.keys(),
      ...derived.keys(),
    ])
    let changed = false
    for (const workspaceId of workspaceIds) {
      const state = stateOf(workspaceId)
      if (state === (derived.get(workspaceId)?.state ?? null)) continue
      changed = true
      if (state) derived.set(workspaceId, { state, since: deps.now() })
      else derived.delete(workspaceId)
    }
    if (changed) deps.onChange(getMap())
  }

  function forgetOutcome(signal: Signal): void {
    signal.outcome = null
    signal.outcomeAt = 0
  }

  /** Ends a turn. What the user is looking at needs no mark. */
  function settle(signal: Signal, outcome: TurnOutcome): void {
    signal.turnActive = false
    signal.stoppedMidTurn = false
    signal.outcome = signal.workspaceId === deps.getActiveWorkspaceId() ? null : outcome
    signal.outcomeAt = deps.now()
    signal.hasLostAgent = false
  }

  function loseAgent(signal: Signal): void {
    settle(signal, 'failed')
    signal.hasLostAgent = true
  }

  return {
    getMap,

    handleAgentStart(workspaceId: string, target: ActivityTarget): void {
      const signal = signalFor(workspaceId, target)
      signal.turnActive = true
      signal.stoppedMidTurn = false
      forgetOutcome(signal)
      recompute()
    },

    handleAgentEnd(workspaceId: string, target: ActivityTarget, outcome: TurnOutcome): void {
      const signal = signalFor(workspaceId, target)
      const wasActive = signal.turnActive
      settle(signal, outcome)
      recompute()
      if (wasActive) deps.onNotify({ workspaceId, kind: outcome, ...target })
    },

    handleStatusChange(
      workspaceId: string,
      status: VellStatus['status'],
      target: ActivityTarget,
    ): void {
      if (status === 'starting') return
      const signal = signalFor(workspaceId, target)
      if (status === 'error') loseAgent(signal)
      else {
        signal.stoppedMidTurn = status === 'stopped' && signal.turnActive
        signal.turnActive = false
        if (status === 'running' && signal.hasLostAgent) forgetOutcome(signal)
      }
      recompute()
      if (status === 'error') deps.onNotify({ workspaceId, kind: 'failed', ...target })
    },

    /** Comes after the status when a process ended by itself, not when it was told to. */
    handleProcessExit(workspaceId: string, target: ActivityTarget): void {
      const signal = signalFor(workspaceId, target)
      if (!signal.stoppedMidTurn && !signal.turnActive) return
      loseAgent(signal)
      recompute()
      deps.onNotify({ workspaceId, kind: 'failed', ...target })
    },

    handlePendingCounts(counts: PendingPromptCounts): void {
      const before = pendingByWorkspace
      pendingByWorkspace = new Map(Object.entries(counts).filter(([, count]) => count > 0))
      recompute()
      for (const workspaceId of pendingByWorkspace.keys()) {
        if (!before.has(workspaceId)) deps.onNotify({ workspaceId, kind: 'needs-approval' })
      }
      for (const workspaceId of before.keys()) {
        if (!pendingByWorkspace.has(workspaceId)) deps.onAnswered(workspaceId)
      }
    },

    handleWorkspaceSeen(workspaceId: string): void {
      for (const signal of signals.values()) {
        if (signal.workspaceId === workspaceId) forgetOutcome(signal)
      }
      recompute()
    },

    /** Its agent is no longer listened to, so nothing else would end its turn. */
    handleRuntimeClosed(runtimeId: string): void {
      if (signals.delete(runtimeId)) recompute()
    },

    handleWorkspaceRemoved(workspaceId: string): void {
      for (const [key, signal] of signals) {
        if (signal.workspaceId === workspaceId) signals.delete(key)
      }
      if (pendingByWorkspace.delete(workspaceId)) deps.onAnswered(workspaceId)
      if (derived.delete(workspaceId)) deps.onChange(getMap())
    },
  }
}
