import { TEAM_SQUAD_LEAD_NAME } from '../../../shared/teams/spawn-plan'
import type { TeamTask } from '../../../shared/teams/task-status'
import { isPlainTeamReport, readLeaderInbox } from '../folder/mailbox'

const TEAM_AUTO_SUMMARY_QUIET_MS = 2500
const TEAM_AUTO_SUMMARY_COOLDOWN_MS = 5000
/** An unfinished chain in which nothing has happened for this long is stuck. */
const STUCK_CHAIN_MS = 15_000

interface SummaryState {
  hadWork: boolean
  busyWorkers: number
  leaderBusy: boolean
  lastWorkerActivityAt: number
  lastSummaryAt: number | null
}

/** How long to wait before the leader is asked; null while there is nothing to ask about. */
export function teamAutoSummaryDelay(state: SummaryState, now: number): number | null {
  if (!state.hadWork || state.busyWorkers > 0 || state.leaderBusy) return null
  const quiet = TEAM_AUTO_SUMMARY_QUIET_MS - (now - state.lastWorkerActivityAt)
  if (quiet > 0) return quiet
  const { lastSummaryAt } = state
  return lastSummaryAt === null
    ? 0
    : Math.max(0, TEAM_AUTO_SUMMARY_COOLDOWN_MS - (now - lastSummaryAt))
}

interface SummaryDeps {
  teamDir: string
  isWanted(): boolean
  isLeaderBusy(): boolean
  chainTasks(): readonly Pick<TeamTask, 'status'>[]
  ask(): Promise<void>
}

/** Asks the leader for a summary once the teammates have worked and fallen quiet. */
export class AutoSummary {
  private readonly busy = new Set<string>()
  private hadWork = false
  private hadReport = false
  private stoppedTasks = 0
  private lastWorkerActivityAt = 0
  /** When the chain last changed, or the leader was last seen at work. */
  private lastProgressAt = 0
  private lastSummaryAt: number | null = null
  private lastSeenAt = new Date().toISOString()
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly deps: SummaryDeps) {}

  memberWorks(name: string): void {
    this.busy.add(name)
    this.hadWork = true
    this.touch()
  }

  memberRests(name: string): void {
    this.busy.delete(name)
    this.touch()
  }

  chainChanged(): void {
    const stopped = this.deps.chainTasks().filter(({ status }) => status === 'stopped').length
    // The end of their teammate is all that will ever be heard of them.
    if (stopped > this.stoppedTasks) this.noteReport()
    this.stoppedTasks = stopped
    this.lastProgressAt = Date.now()
    this.schedule()
  }

  /** Reports count as work too, also those of a teammate whose turn nobody saw. */
  async readReports(): Promise<void> {
    for (const { from, text, timestamp } of await readLeaderInbox(this.deps.teamDir)) {
      if (timestamp <= this.lastSeenAt) continue
      this.lastSeenAt = timestamp
      if (from === TEAM_SQUAD_LEAD_NAME || !isPlainTeamReport(text)) continue
      this.noteReport()
    }
    this.schedule()
  }

  private noteReport(): void {
    this.hadWork = true
    this.hadReport = true
    this.lastWorkerActivityAt = Date.now()
  }

  schedule(): void {
    this.cancel()
    if (this.deps.isLeaderBusy()) this.lastProgressAt = Date.now()
    const delay = this.delay()
    if (delay === null) return
    this.timer = setTimeout(() => this.request(), delay).unref()
  }

  cancel(): void {
    clearTimeout(this.timer)
    this.timer = undefined
  }

  private touch(): void {
    this.lastWorkerActivityAt = Date.now()
    this.schedule()
  }

  /**
   * A chain gives one summary, at its end. A failed task goes back to "pending" with a report, and
   * its chain never ends: that one is summed up once it is stuck.
   */
  private isHeldByChain(): boolean {
    const statuses = this.deps.chainTasks().map(({ status }) => status)
    if (statuses.every((status) => status === 'completed')) return false
    const quietMs = Date.now() - Math.max(this.lastWorkerActivityAt, this.lastProgressAt)
    return !this.hadReport || statuses.includes('in_progress') || quietMs < STUCK_CHAIN_MS
  }

  private delay(): number | null {
    const { isWanted, isLeaderBusy } = this.deps
    if (!isWanted() || this.isHeldByChain()) return null
    const { hadWork, lastWorkerActivityAt, lastSummaryAt } = this
    return teamAutoSummaryDelay(
      {
        hadWork,
        busyWorkers: this.busy.size,
        leaderBusy: isLeaderBusy(),
        lastWorkerActivityAt,
        lastSummaryAt,
      },
      Date.now(),
    )
  }

  private request(): void {
    // Much may have happened since the timer was set.
    if (this.delay() !== 0) {
      this.schedule()
      return
    }
    const { hadReport } = this
    this.hadWork = false
    this.hadReport = false
    this.lastSummaryAt = Date.now()
    this.deps.ask().catch(() => {
      this.hadWork = true
      this.hadReport ||= hadReport
    })
  }
}
