import { realpath } from 'node:fs/promises'
import { tasksOf } from '../../../shared/teams/task-status'
import type { TeamSessionTasks, TeamStartResult } from '../../../shared/types/teams'
import type { TranscriptFetchResult } from '../../../shared/types/workflows'
import { isRecord, messageOf } from '../../../shared/values'
import { check, isString } from '../../base/arguments'
import { isPathWithin } from '../../base/confinement'
import { exists } from '../../base/exists'
import { handle } from '../../base/handle'
import { fetchLiveSessionTranscript } from '../../sessions/live-transcript'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import { readTeamConfigFile, workerSessionFile } from '../folder/team-config'
import { readLatestTeamTaskChain } from '../folder/team-tasks'
import { currentTeamsRoot } from '../team-settings'
import { teamOfSession } from './moved-teams'
import { TeamStartError } from './start-error'
import type { TeamRuntime } from './team-runtime'

const UNAVAILABLE: TranscriptFetchResult = { kind: 'error', code: 'unavailable' }
const EMPTY: TranscriptFetchResult = { kind: 'messages', messages: [], nextCursor: 0, reset: true }

async function startTeam(runtime: TeamRuntime, request: unknown): Promise<TeamStartResult> {
  const { runtimeId, squadId } = isRecord(request) ? request : {}
  check(isString(runtimeId) && isString(squadId), 'team start requires runtimeId and squadId')
  try {
    return { ok: true, report: await runtime.start(runtimeId, squadId) }
  } catch (error) {
    const { code, detail } =
      error instanceof TeamStartError
        ? error
        : { code: 'unknown' as const, detail: messageOf(error) }
    return { ok: false, code, ...(detail !== undefined && { detail }), report: runtime.getReport() }
  }
}

/** Links resolved: the file must lie in the team's own folder. */
async function isOwnFile(file: string, teamDir: string): Promise<boolean> {
  const [path, folder] = await Promise.all([realpath(file), realpath(teamDir)]).catch(() => [])
  return path !== undefined && folder !== undefined && isPathWithin(path, folder)
}

export function registerTeamActiveHandlers({
  teamRuntime,
  workspaceManager,
}: {
  teamRuntime: TeamRuntime
  workspaceManager: WorkspaceManager
}): void {
  /** The folder of the session's last team, whether or not one runs. */
  async function storedTeam(runtimeId: string) {
    const sessionId = workspaceManager.getSessionRuntime(runtimeId)?.sessionId
    return sessionId ? teamOfSession(currentTeamsRoot(), sessionId) : null
  }

  async function sessionTasks(runtimeId: string): Promise<TeamSessionTasks> {
    const team = teamRuntime.teamOf(runtimeId)?.report()
    const answer = { runtimeId, running: team !== undefined, squadName: team?.squadName ?? null }
    if (team?.chain) return { ...answer, chain: team.chain }
    const place = team ?? (await storedTeam(runtimeId))
    const chain = place && (await readLatestTeamTaskChain(place.teamDir, place.teamId))
    if (!chain || !team) return { ...answer, chain }
    // A team that was woken again goes on with what the last one left it.
    return { ...answer, chain: { ...chain, tasks: tasksOf(team.members, chain.tasks) } }
  }

  async function memberTranscript(runtimeId: string, name: string) {
    const team = teamRuntime.teamOf(runtimeId)?.report()
    const live = team?.members.find((member) => member.name === name)?.sessionFile
    const teamDir = live ? team?.teamDir : (await storedTeam(runtimeId))?.teamDir
    if (!teamDir) return UNAVAILABLE
    // Agents write their session from its first message on.
    if (live && !(await exists(live))) return EMPTY
    const file = live ?? workerSessionFile(await readTeamConfigFile(teamDir), name)
    if (!file || !(await isOwnFile(file, teamDir))) return UNAVAILABLE
    return fetchLiveSessionTranscript(file)
  }

  handle('team-active:get', teamRuntime.getReport)
  handle('team-active:start', (request) => startTeam(teamRuntime, request))
  handle('team-active:stop', (runtimeId) => {
    check(isString(runtimeId), 'runtimeId must be a string')
    return teamRuntime.stop(runtimeId)
  })
  handle('team-active:session-tasks', (runtimeId) => {
    check(isString(runtimeId), 'team session tasks require runtimeId')
    return sessionTasks(runtimeId)
  })
  handle('team-active:member-transcript', (runtimeId, memberName) => {
    const areTexts = isString(runtimeId) && isString(memberName)
    check(areTexts, 'team transcript requires runtimeId and memberName')
    return memberTranscript(runtimeId, memberName)
  })
}
