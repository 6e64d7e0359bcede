import { isBusy } from '../../../shared/agent/activity'
import type { Broadcast } from '../../../shared/bridge/contract'
import { planTeamSquad } from '../../../shared/teams/spawn-plan'
import type { TeamActiveReport, TeamRole, TeamSquad } from '../../../shared/types/teams'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { appLog } from '../../base/app-log'
import { exists } from '../../base/exists'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import { readTeamConfigFile, takenWorkerNames } from '../folder/team-config'
import { hasUsableWorkspace } from '../line-up/squads'
import { listTeamRoles, listTeamSquads, resolveTeamRolesDir } from '../line-up/stores'
import { resolveTeamsExtensionPath } from '../package/package-files'
import type { TeamPackageService } from '../package/team-package'
import { teamEnv, teamEnvSources } from '../team-environment'
import { resolveTeamsRoot, sessionTeamDir } from '../team-folders'
import { teamSettingsStore } from '../team-settings'
import { readLeaderState } from './agent-state'
import type { TeamChainRequest, TeamChainResponse } from './chain-request'
import { freeTeamId, teamIdOfSession } from './moved-teams'
import { clearTeamRosterDir } from './roster'
import { TeamStartError } from './start-error'
import { TeamRun, type TeamRunInput } from './team-run'

interface RuntimeDeps {
  workspaceManager: WorkspaceManager
  broadcast: Broadcast
  teamPackage: Pick<TeamPackageService, 'install'>
}

interface Leader {
  info: SessionRuntimeInfo & { sessionId: string }
  manager: VellRpcManager
  workspacePath: string
}

/** A start under way. It holds its team id from choosing it on, so that no other start takes it. */
interface Claim {
  teamId?: string
}

/** The running teams, one at the most beside a session. */
export class TeamRuntime {
  private readonly teams = new Map<string, TeamRun>()
  /** Each start has a claim of its own; a stop takes it away. */
  private readonly starting = new Map<string, Claim>()
  private isEnding = false

  constructor(private readonly deps: RuntimeDeps) {
    const { workspaceManager } = deps
    workspaceManager.onSessionRuntimeStopped((runtimeId) => void this.stop(runtimeId))
    workspaceManager.onSessionRuntime(({ runtimeId, sessionId }) => {
      if (sessionId) this.teams.get(runtimeId)?.leaderHasSession(sessionId)
    })
    workspaceManager.keepRuntimes((runtimeId) => this.isClaimed(runtimeId), {
      survivesRestart: true,
    })
    clearTeamRosterDir().catch((error) =>
      appLog.warn('teams', 'Failed to clear stale team rosters', error),
    )
  }

  private isClaimed = (runtimeId: string): boolean =>
    this.teams.has(runtimeId) || this.starting.has(runtimeId)

  private takenTeamIds = (): string[] =>
    [...this.teams.values(), ...this.starting.values()].flatMap(({ teamId }) => teamId ?? [])

  getReport = (): TeamActiveReport =>
    Object.fromEntries([...this.teams].map(([runtimeId, team]) => [runtimeId, team.report()]))

  teamOf = (runtimeId: string): TeamRun | undefined => {
    const team = this.teams.get(runtimeId)
    return team?.isStopping ? undefined : team
  }

  async start(runtimeId: string, squadId: string): Promise<TeamActiveReport> {
    if (this.starting.has(runtimeId)) throw new TeamStartError('busy')
    const claim: Claim = {}
    const isWanted = () => this.starting.get(runtimeId) === claim && !this.isEnding
    this.starting.set(runtimeId, claim)
    try {
      if (this.teamOf(runtimeId)?.squadId === squadId) return this.getReport()
      await this.end(runtimeId)
      const input = await this.prepare(runtimeId, squadId, claim)
      if (isWanted()) await this.run(input)
    } catch (error) {
      if (isWanted()) throw error
    } finally {
      if (this.starting.get(runtimeId) === claim) this.starting.delete(runtimeId)
    }
    return this.getReport()
  }

  private async run(input: TeamRunInput): Promise<void> {
    const { runtimeId } = input
    const { workspaceManager, broadcast } = this.deps
    const team = new TeamRun(input, {
      changed: () => this.emit(),
      memberEvent: (memberName, event) =>
        broadcast('event:team-member', { runtimeId, memberName, event }),
      isLeaderBusy: () => {
        const leader = workspaceManager.getSessionRuntime(runtimeId)
        // One that has ended is asked once it runs again.
        if (leader?.status !== 'running') return true
        const owesAnswer = workspaceManager.getSessionManager(runtimeId)?.owesAnswer ?? false
        return isBusy({ activity: leader.activity, owesAnswer })
      },
      async promptLeader(message) {
        const refusal = await workspaceManager.promptSessionRuntime(runtimeId, message)
        if (refusal !== null) throw new Error(refusal)
      },
    })
    this.teams.set(runtimeId, team)
    this.emit()
    try {
      await team.start()
    } catch (error) {
      this.forget(runtimeId, team)
      throw error
    }
  }

  private leaderOf(runtimeId: string): Leader {
    const { workspaceManager } = this.deps
    const info = workspaceManager.getSessionRuntime(runtimeId)
    if (!info) throw new TeamStartError('runtimeMissing')
    const { sessionId, status, workspaceId } = info
    if (status !== 'running' || !sessionId) throw new TeamStartError('sessionNotReady')
    const workspace = workspaceManager.getWorkspace(workspaceId)
    if (!workspace) throw new TeamStartError('workspaceMissing')
    const manager = workspaceManager.getSessionManager(runtimeId)
    if (!manager) throw new TeamStartError('runtimeMissing')
    return { info: { ...info, sessionId }, manager, workspacePath: workspace.path }
  }

  /** Everything that a start needs; nothing has been started or written by then. */
  private async prepare(runtimeId: string, squadId: string, claim: Claim): Promise<TeamRunInput> {
    this.leaderOf(runtimeId)
    const settings = teamSettingsStore.get()
    const teamsRoot = resolveTeamsRoot(settings)
    const { squad, roles } = await findSquad(teamsRoot, squadId)
    const teamsExtensionPath = await this.findExtension()

    // The tab may have been closed, or its agent restarted, while we looked.
    const { info, manager, workspacePath } = this.leaderOf(runtimeId)
    const lastId = await teamIdOfSession(info.sessionId)
    const teamId = freeTeamId(info.sessionId, lastId, this.takenTeamIds())
    claim.teamId = teamId
    const teamDir = sessionTeamDir(teamsRoot, teamId)
    if (!teamDir) throw new TeamStartError('sessionNotReady')
    const sources = teamEnvSources(settings)
    const effective = (key: string) => sources.find((source) => source.key === key)?.value
    const [leader, config, hasSession] = await Promise.all([
      readLeaderState(manager),
      readTeamConfigFile(teamDir),
      info.sessionPath ? exists(info.sessionPath) : false,
    ])
    const engine = manager.getEngineKind()
    const base = squad.workspacePath || workspacePath
    const plan = planTeamSquad(squad, roles, {
      engine,
      workspaceCwd: base,
      teamsRoot,
      rolesDir: resolveTeamRolesDir(teamsRoot),
      teamsExtensionPath,
      style: effective('VELL_TEAMS_STYLE') || 'normal',
      autoClaim: effective('VELL_TEAMS_DEFAULT_AUTO_CLAIM') !== '0',
      leaderProvider: leader.provider,
      forkSessionFile: hasSession ? info.sessionPath : null,
      teamId,
      initialTakenNames: takenWorkerNames(config),
      now: new Date().toISOString(),
    })
    this.leaderOf(runtimeId)
    // Their own environment file may name another folder than the one that we settled on.
    const env = { ...teamEnv(settings), VELL_TEAMS_ROOT_DIR: teamsRoot }
    return {
      runtimeId,
      leaderSessionId: info.sessionId,
      squad,
      plan,
      teamDir,
      workspacePath: base,
      engine,
      leader,
      env,
    }
  }

  private async findExtension(): Promise<string> {
    const installed = resolveTeamsExtensionPath()
    if (installed) return installed
    const result = await this.deps.teamPackage.install()
    if (!result.ok) throw new TeamStartError('teamsExtensionMissing', result.detail)
    const path = resolveTeamsExtensionPath()
    if (!path) throw new TeamStartError('teamsExtensionMissing')
    return path
  }

  /** Also what has only begun to start. */
  async stop(runtimeId: string): Promise<TeamActiveReport> {
    this.starting.delete(runtimeId)
    await this.end(runtimeId)
    return this.getReport()
  }

  private async end(runtimeId: string): Promise<void> {
    const team = this.teams.get(runtimeId)
    if (!team) return
    await team.stop()
    this.forget(runtimeId, team)
  }

  private forget(runtimeId: string, team: TeamRun): void {
    if (this.teams.get(runtimeId) !== team) return
    this.teams.delete(runtimeId)
    this.emit()
    const { squadName, members } = team.report()
    const names = members.map(({ name }) => name)
    appLog.info('teams', `Stopped team ${squadName}`, { runtimeId, members: names })
  }

  /** Nothing starts afterwards. */
  async stopAll(): Promise<void> {
    this.isEnding = true
    await Promise.all([...this.teams.keys()].map((runtimeId) => this.stop(runtimeId)))
  }

  /** A running team follows the name and the summaries of its squad. */
  updateSquad(squad: TeamSquad): void {
    for (const team of this.teams.values()) if (team.squadId === squad.id) team.update(squad)
  }

  applyChainRequest = async (request: TeamChainRequest): Promise<TeamChainResponse> => {
    const team = [...this.teams.values()].find(
      (one) => !one.isStopping && one.teamId === request.teamId,
    )
    if (team) return team.applyChainRequest(request)
    const error = 'No active team matches this chain request. Wake the team again.'
    return { version: 1, id: request.id, ok: false, error }
  }

  private emit = (): void => this.deps.broadcast('event:team-active', this.getReport())
}

async function findSquad(
  teamsRoot: string,
  squadId: string,
): Promise<{ squad: TeamSquad; roles: TeamRole[] }> {
  const [{ squads }, { roles }] = await Promise.all([
    listTeamSquads(teamsRoot),
    listTeamRoles(teamsRoot),
  ])
  const squad = squads.find(({ id }) => id === squadId)
  if (!squad) throw new TeamStartError('squadMissing')
  if (!(await hasUsableWorkspace(squad))) {
    throw new TeamStartError('teamWorkspaceMissing', squad.workspacePath)
  }
  const hasRole = ({ roleId }: { roleId: string }) => roles.some(({ id }) => id === roleId)
  if (!squad.members.every(hasRole)) throw new TeamStartError('rolesMissing')
  return { squad, roles }
}
