import { inTurn } from '../../../shared/in-turn'
import { planChainStages } from '../../../shared/teams/plan-chain'
import { TEAM_SQUAD_LEAD_NAME, type TeamSquadPlan } from '../../../shared/teams/spawn-plan'
import { tasksWith } from '../../../shared/teams/task-status'
import { cutText } from '../../../shared/text/cut-text'
import type { AgentEngineKind, AgentEvent } from '../../../shared/types/agent'
import type { TeamMember, TeamSnapshot, TeamSquad } from '../../../shared/types/teams'
import { messageOf } from '../../../shared/values'
import { VellRpcManager } from '../../agent/run/process-manager'
import { appLog } from '../../base/app-log'
import {
  updateTeamConfigFile,
  withGuiMembersOffline,
  withInvocationMembers,
} from '../folder/team-config'
import { type LeaderState, readMemberSessionFile } from './agent-state'
import { AutoSummary } from './auto-summary'
import type { TeamChainRequest, TeamChainResponse } from './chain-request'
import { LiveChain } from './live-chain'
import { noteMovedTeam } from './moved-teams'
import { deleteTeamRosterFile, writeTeamRoster } from './roster'
import { TeamStartError } from './start-error'
import { summaryPrompt } from './summary-prompt'
import { ensureTeamWorktree } from './team-worktree'

const INBOX_POLL_MS = 2000
const CHAIN_POLL_MS = 1000
const MAX_REASON_LENGTH = 500
const MEMBER_STREAM_EVENTS = new Set([
  'message_start',
  'message_update',
  'message_end',
  'agent_start',
  'agent_end',
])

export interface TeamRunInput {
  runtimeId: string
  leaderSessionId: string
  squad: TeamSquad
  plan: TeamSquadPlan
  teamDir: string
  workspacePath: string
  engine: AgentEngineKind
  leader: LeaderState
  /** What all teammates get beside what the plan gives each. */
  env: Record<string, string>
}

export interface TeamRunDeps {
  changed(): void
  memberEvent(memberName: string, event: AgentEvent): void
  isLeaderBusy(): boolean
  promptLeader(message: string): Promise<void>
}

type PlannedMember = TeamSquadPlan['members'][number]

const warn = (message: string) => (error: unknown) => appLog.warn('teams', message, error)

/** One team beside one session: its processes, its shared files and what the page sees of it. */
export class TeamRun {
  private readonly managers = new Map<string, VellRpcManager>()
  private readonly summary: AutoSummary
  private readonly chain: LiveChain
  private readonly timers: NodeJS.Timeout[]
  private readonly snapshot: TeamSnapshot
  private squad: TeamSquad
  private stopping: Promise<void> | null = null
  private leaderSessionId: string
  /** From here on the shared files follow every change. */
  private isAnnounced = false
  /** The shared files change one after the other. */
  private readonly write = inTurn()

  constructor(
    private readonly input: TeamRunInput,
    private readonly deps: TeamRunDeps,
  ) {
    const { runtimeId, squad, plan, teamDir, workspacePath } = input
    const { teamId, style = '' } = plan.config
    this.squad = squad
    this.leaderSessionId = input.leaderSessionId
    this.snapshot = {
      runtimeId,
      squadId: squad.id,
      squadName: squad.name,
      ...{ teamId, teamDir, style, workspacePath },
      state: 'starting',
      startedAt: new Date().toISOString(),
      members: plan.members.map(({ agentName, role }) => ({
        name: agentName,
        roleId: role.id,
        roleName: role.name,
        status: 'starting',
        isWorking: false,
        pid: null,
        sessionFile: null,
      })),
      chain: null,
      error: null,
    }
    this.chain = new LiveChain(teamDir, teamId, this.snapshot.members)
    this.summary = new AutoSummary({
      teamDir,
      isWanted: () => !this.stopping && this.squad.autoSummarize,
      isLeaderBusy: deps.isLeaderBusy,
      chainTasks: () => tasksWith(this.snapshot.members, this.snapshot.chain?.tasks),
      ask: () => this.askForSummary(),
    })
    const every = (ms: number, work: () => Promise<void>) =>
      setInterval(() => void work().catch(() => {}), ms).unref()
    this.timers = [
      every(INBOX_POLL_MS, () => this.summary.readReports()),
      every(CHAIN_POLL_MS, () => this.refreshChain()),
    ]
  }

  get squadId(): string {
    return this.squad.id
  }

  get teamId(): string {
    return this.snapshot.teamId
  }

  get isStopping(): boolean {
    return this.stopping !== null
  }

  /** A copy that later changes leave alone. */
  report = (): TeamSnapshot => structuredClone(this.snapshot)

  /** A failure leaves nobody running. */
  async start(): Promise<void> {
    try {
      await this.chain.resume()
      this.snapshot.chain = this.chain.shown
      for (const member of this.input.plan.members) await this.openWorktree(member)
      for (const member of this.input.plan.members) {
        if (this.stopping) break
        await this.startMember(member)
      }
      if (!this.stopping) await this.announce()
    } catch (error) {
      if (!this.stopping) {
        await this.stop()
        throw error
      }
    }
    // Whoever stopped it is waited for, so that nobody runs when the start answers.
    if (this.stopping) return this.stopping
    this.snapshot.state = 'active'
    this.deps.changed()
    const { runtimeId, teamId, squadName, members } = this.snapshot
    const names = members.map(({ name }) => name)
    appLog.info('teams', `Started team ${squadName}`, { runtimeId, teamId, members: names })
  }

  private async openWorktree({ agentName, role, plan }: PlannedMember): Promise<void> {
    if (role.workspaceMode !== 'worktree' || this.stopping) return
    const { workspacePath, teamDir, teamId } = this.snapshot
    const opened = await ensureTeamWorktree(workspacePath, teamDir, teamId, agentName)
    plan.member.cwd = opened.cwd
    const member = this.member(agentName)
    if (!opened.fallback) {
      if (member) member.hasWorktree = true
      return
    }
    const { detail } = opened
    const message = 'Worktree creation failed; the teammate shares the workspace'
    appLog.warn('teams', message, { member: agentName, detail })
    if (member) member.worktreeFailure = cutText(detail, MAX_REASON_LENGTH)
    this.deps.changed()
  }

  private async startMember({ agentName, role, plan }: PlannedMember): Promise<void> {
    const { engine, leader, env } = this.input
    const inheritsModel = !role.model && leader.modelId
    if (inheritsModel) {
      const model = [leader.provider, leader.modelId].filter(Boolean).join('/')
      plan.member.meta = { ...plan.member.meta, model }
    }
    const manager = new VellRpcManager()
    this.managers.set(agentName, manager)
    this.follow(agentName, manager)
    const started = await manager.start({
      engine,
      cwd: plan.member.cwd,
      env: { ...env, ...plan.env },
      args: plan.args,
      ...(inheritsModel && {
        model: leader.modelId!,
        ...(leader.provider && { provider: leader.provider }),
      }),
      ...(!role.thinking && leader.thinking && { defaultThinkingLevel: leader.thinking }),
    })
    const hasStarted = started.status === 'running' && !this.stopping
    const sessionFile = hasStarted ? await readMemberSessionFile(manager) : null
    const member = this.member(agentName)
    if (!member || this.stopping) return
    // It may have ended while it was asked.
    const { status, error, pid } = hasStarted ? manager.getStatus() : started
    if (status !== 'running') {
      throw new TeamStartError('spawnFailed', `${agentName}: ${error || 'the agent did not start'}`)
    }
    plan.member.sessionFile = sessionFile
    Object.assign(member, { status, pid, sessionFile })
    this.deps.changed()
  }

  private follow(agentName: string, manager: VellRpcManager): void {
    manager.on('event', (event: AgentEvent) => {
      if (MEMBER_STREAM_EVENTS.has(event.type)) this.deps.memberEvent(agentName, event)
    })
    manager.on('agent_start', () => this.setWorking(agentName, true))
    manager.on('agent_end', () => this.setWorking(agentName, false))
    manager.on('auto_retry_start', () => this.setWorking(agentName, true))
    manager.on('auto_retry_end', ({ success }) => {
      if (success !== true) this.setWorking(agentName, false)
    })
    manager.on('exit', ({ code }) => {
      if (!this.stopping) this.memberExited(agentName, code)
    })
  }

  private setWorking(agentName: string, isWorking: boolean): void {
    const member = this.member(agentName)
    if (!member || this.stopping) return
    member.isWorking = isWorking
    if (isWorking) this.summary.memberWorks(agentName)
    else this.summary.memberRests(agentName)
    this.deps.changed()
  }

  private memberExited(agentName: string, code: number | null): void {
    const member = this.member(agentName)
    if (!member) return
    Object.assign(member, { status: code ? 'error' : 'stopped', pid: null })
    this.managers.delete(agentName)
    this.setWorking(agentName, false)
    this.summary.chainChanged()
    if (!this.isAnnounced) return
    void this.write(async () => {
      await this.markOffline([agentName]).catch(warn('Failed to mark an exited teammate offline'))
      await this.writeRoster().catch(warn('Failed to update the team roster'))
    })
  }

  private member = (name: string): TeamMember | undefined =>
    this.snapshot.members.find((member) => member.name === name)

  private async announce(): Promise<void> {
    const { config } = this.input.plan
    const { teamId, teamDir, style } = this.snapshot
    const now = new Date().toISOString()
    const running = (name: string) => this.member(name)?.status === 'running'
    await this.write(async () => {
      this.isAnnounced = true
      await updateTeamConfigFile(teamDir, (current) =>
        withInvocationMembers(current, {
          teamId,
          taskListId: teamId,
          leadName: TEAM_SQUAD_LEAD_NAME,
          style,
          squadId: this.squad.id,
          members: config.members,
          now,
        }),
      )
      // Who has ended during the start is not there to take a task.
      const gone = config.members.map(({ name }) => name).filter((name) => !running(name))
      if (gone.length > 0) await this.markOffline(gone)
      await noteMovedTeam(this.leaderSessionId, teamId).catch(
        warn('Failed to note the team folder'),
      )
      if (!this.stopping) await this.writeRoster()
    })
  }

  private markOffline = (names: string[]): Promise<unknown> =>
    updateTeamConfigFile(this.snapshot.teamDir, (current) =>
      withGuiMembersOffline(current, new Date().toISOString(), names),
    )

  private writeRoster = () => writeTeamRoster(this.leaderSessionId, this.snapshot)

  /** A leader that was restarted before its first message speaks from another session. */
  leaderHasSession(sessionId: string): void {
    const previous = this.leaderSessionId
    if (sessionId === previous || this.stopping) return
    this.leaderSessionId = sessionId
    void this.write(async () => {
      await noteMovedTeam(sessionId, this.snapshot.teamId)
      if (!this.isAnnounced) return
      await this.writeRoster()
      await deleteTeamRosterFile(previous)
    }).catch(warn('Failed to update the team roster'))
  }

  update(squad: TeamSquad): void {
    this.squad = squad
    this.snapshot.squadName = squad.name
    this.summary.schedule()
    this.deps.changed()
  }

  /** Ends all processes, those still starting too. Everybody waits for the same end. */
  stop(): Promise<void> {
    this.stopping ??= this.end()
    return this.stopping
  }

  private async end(): Promise<void> {
    for (const timer of this.timers) clearInterval(timer)
    this.summary.cancel()
    await Promise.all([...this.managers.values()].map((manager) => manager.stopAndWait()))
    await this.write(async () => {
      await deleteTeamRosterFile(this.leaderSessionId).catch(
        warn('Failed to delete the team roster'),
      )
      const names = this.snapshot.members.map(({ name }) => name)
      await this.markOffline(names).catch(warn('Failed to mark team members offline'))
    })
  }

  private async askForSummary(): Promise<void> {
    const { runtimeId, teamId } = this.snapshot
    try {
      await this.deps.promptLeader(summaryPrompt(this.snapshot))
      appLog.info('teams', 'Asked the leader to summarize the team', { runtimeId, teamId })
    } catch (error) {
      warn('Failed to ask the leader for an automatic summary')(error)
      throw error
    }
  }

  private async refreshChain(): Promise<void> {
    const isNews = !this.stopping && (await this.chain.refresh())
    if (isNews && !this.stopping) this.showChain()
  }

  private showChain(): void {
    this.snapshot.chain = this.chain.shown
    this.summary.chainChanged()
    this.deps.changed()
  }

  /** Gives the team its tasks, or answers in English what the leader has to correct. */
  async applyChainRequest(request: TeamChainRequest): Promise<TeamChainResponse> {
    const { version, id } = request
    const refuse = (error: string): TeamChainResponse => ({ version, id, ok: false, error })
    const { state, members, teamId } = this.snapshot
    if (state !== 'active') {
      return refuse('The team is still starting. Try again when it is ready.')
    }
    const absent = members.find(({ status }) => status !== 'running')
    if (absent) {
      return refuse(`Teammate ${absent.name} is not running. Stop the team and wake it again.`)
    }
    const { tasks, onlyAssignee } = request
    const planned = planChainStages({ tasks, members, onlyAssignee })
    if (!planned.ok) return refuse(planned.error)
    try {
      const { chainId, tasks: created } = await this.chain.create(planned.stages)
      this.showChain()
      appLog.info('teams', 'Created a planned team task chain', {
        teamId,
        chainId,
        tasks: created.map((task) => `#${task.id} -> ${task.owner}`),
      })
      return { version, id, ok: true, chainId, tasks: created }
    } catch (error) {
      appLog.error('teams', 'Failed to create a planned team task chain', error)
      return refuse(`Could not create the shared task chain: ${messageOf(error)}`)
    }
  }
}
