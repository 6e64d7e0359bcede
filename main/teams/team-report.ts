import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { BUILTIN_TEAM_STYLES } from '../../shared/teams/team-settings'
import type {
  TeamSettings,
  TeamSettingsReport,
  TeamStyleEntry,
  TeamWorkspaceSummary,
} from '../../shared/types/teams'
import { isRecord } from '../../shared/values'
import { getQorAgentDir, getVellAgentDir } from '../agent/agent-home'
import { readPackageVersion } from '../agent/versions'
import { appLog } from '../base/app-log'
import { isString } from '../base/arguments'
import { mapWithConcurrency } from '../base/map-with-concurrency'
import { taskListDir } from './folder/places'
import { readSharedJson } from './folder/shared-json'
import { TEAM_CONFIG_FILE_NAME } from './folder/team-config'
import { resolveTeamsExtensionPath, teamsExtensionPackageDir } from './package/package-files'
import { teamEnvSources } from './team-environment'
import { resolveHooksDir, resolveStylesDir, resolveTeamsRoot } from './team-folders'
import { teamSettingsStore } from './team-settings'

const MAX_TEAMS_LISTED = 20
const READS_AT_ONCE = 32

type Config = Record<string, unknown>

const listFolder = (dir: string): Promise<string[]> => readdir(dir).catch(() => [])

function readTeamPackageVersion(): string | null {
  const installedIn = (agentDir: string) => readPackageVersion(teamsExtensionPackageDir(agentDir))
  const other = process.env.QOR_CODING_AGENT_DIR ? installedIn(getQorAgentDir()) : null
  return installedIn(getVellAgentDir()) ?? other
}

/** The built-in styles, then the user's; a file never takes the place of a built-in one. */
export async function listStyles(stylesDir: string): Promise<TeamStyleEntry[]> {
  const custom = (await listFolder(stylesDir)).sort().flatMap((name) => {
    const id = /^(.+)\.json$/s.exec(name)?.[1]
    return id && !BUILTIN_TEAM_STYLES.includes(id)
      ? { id, custom: true, path: join(stylesDir, name) }
      : []
  })
  return [...BUILTIN_TEAM_STYLES.map((id) => ({ id, custom: false })), ...custom]
}

const textOf = (value: unknown) => (isString(value) ? value : null)

async function countTasks(teamDir: string, taskListId: string): Promise<number> {
  const names = await listFolder(taskListDir(teamDir, taskListId))
  return names.filter((name) => name.endsWith('.json')).length
}

async function summarizeTeam(
  root: string,
  name: string,
  config: Config,
): Promise<TeamWorkspaceSummary> {
  const dir = join(root, name)
  const id = textOf(config.teamId) || name
  const members = Array.isArray(config.members) ? config.members : []
  return {
    id,
    dir,
    leadName: textOf(config.leadName),
    style: textOf(config.style),
    updatedAt: textOf(config.updatedAt),
    members: members.flatMap((member) =>
      isRecord(member) && isString(member.name) && member.name
        ? { name: member.name, role: textOf(member.role), status: textOf(member.status) }
        : [],
    ),
    tasksTotal: await countTasks(dir, textOf(config.taskListId) ?? id),
    hasHookPolicyOverride: isRecord(config.hooks),
  }
}

/** The newest teams, and how many there are in all. What is no team folder is passed over. */
export async function listTeamWorkspaces(
  root: string,
): Promise<{ teams: TeamWorkspaceSummary[]; total: number }> {
  const names = await listFolder(root)
  const configs = await mapWithConcurrency(names, READS_AT_ONCE, (name) =>
    readSharedJson(join(root, name, TEAM_CONFIG_FILE_NAME)),
  )
  const found = names.flatMap((name, index) => {
    const config = configs[index]
    return isRecord(config) ? { name, config, date: textOf(config.updatedAt) ?? '' } : []
  })
  found.sort((a, b) => (a.date === b.date ? 0 : a.date < b.date ? 1 : -1))
  const newest = found.slice(0, MAX_TEAMS_LISTED)
  return {
    teams: await Promise.all(newest.map(({ name, config }) => summarizeTeam(root, name, config))),
    total: found.length,
  }
}

export async function readTeamSettingsReport(): Promise<TeamSettingsReport> {
  const settings = teamSettingsStore.get()
  const teamsRoot = resolveTeamsRoot(settings)
  const stylesDir = resolveStylesDir(teamsRoot)
  const { teams, total } = await listTeamWorkspaces(teamsRoot)
  return {
    packageInstalled: resolveTeamsExtensionPath() !== null,
    packageVersion: readTeamPackageVersion(),
    agentDir: getVellAgentDir(),
    teamsRoot,
    hooksDir: resolveHooksDir(settings, teamsRoot),
    stylesDir,
    settings,
    env: teamEnvSources(settings),
    styles: await listStyles(stylesDir),
    teams,
    teamsTotal: total,
  }
}

export async function saveTeamSettings(raw: TeamSettings): Promise<TeamSettingsReport> {
  const before = teamSettingsStore.get()
  const saved = await teamSettingsStore.save(raw)
  if (saved.hooksEnabled && !before.hooksEnabled) {
    appLog.warn('teams', 'Hooks enabled: the vell-agent-teams extension will run hook scripts')
  }
  return readTeamSettingsReport()
}
