import { join } from 'node:path'
import type { TeamConfig, TeamConfigMember } from '../../../shared/types/teams'
import { isRecord } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { sanitizeName } from './places'
import { readSharedJson, updateSharedJson } from './shared-json'

export const TEAM_CONFIG_FILE_NAME = 'config.json'
const GUI_TEAM_MEMBER_SOURCE = 'vell-desktop-team'

const isText = (value: unknown): value is string => isString(value) && value !== ''
const REQUIRED = ['teamId', 'taskListId', 'leadName', 'createdAt', 'updatedAt'] as const

function readMember(raw: unknown): TeamConfigMember[] {
  if (!isRecord(raw) || !isText(raw.name) || !isText(raw.addedAt)) return []
  const { role, status, addedAt, lastSeenAt, sessionFile, cwd, meta } = raw
  if (role !== 'lead' && role !== 'worker') return []
  if (status !== 'online' && status !== 'offline') return []
  return [
    {
      name: sanitizeName(raw.name),
      role,
      status,
      addedAt,
      ...(isString(lastSeenAt) && { lastSeenAt }),
      ...(isString(sessionFile) && { sessionFile }),
      ...(isString(cwd) && { cwd }),
      ...(isRecord(meta) && { meta }),
    },
  ]
}

function parseTeamConfig(raw: unknown): TeamConfig | null {
  if (!isRecord(raw) || raw.version !== 1 || !Array.isArray(raw.members)) return null
  if (!REQUIRED.every((field) => isText(raw[field]))) return null
  const { teamId, taskListId, leadName, style, hooks, createdAt, updatedAt } = raw as TeamConfig
  return {
    version: 1,
    teamId,
    taskListId,
    leadName: sanitizeName(leadName),
    ...(isString(style) && { style }),
    ...(isRecord(hooks) && { hooks }),
    createdAt,
    updatedAt,
    members: raw.members.flatMap(readMember),
  }
}

const configPath = (teamDir: string) => join(teamDir, TEAM_CONFIG_FILE_NAME)

export const readTeamConfigFile = async (teamDir: string): Promise<TeamConfig | null> =>
  parseTeamConfig(await readSharedJson(configPath(teamDir)))

export const updateTeamConfigFile = (
  teamDir: string,
  update: (current: TeamConfig | null) => TeamConfig | null,
): Promise<TeamConfig | null> => updateSharedJson(configPath(teamDir), parseTeamConfig, update)

/** Whom the application started, apart from those that the extension added by itself. */
const isGuiTeamMember = ({ role, meta }: TeamConfigMember): boolean =>
  role === 'worker' && meta?.source === GUI_TEAM_MEMBER_SOURCE

interface Invocation {
  teamId: string
  taskListId: string
  leadName: string
  style: string
  squadId: string
  members: TeamConfigMember[]
  now: string
}

/** The configuration with the teammates of a new start in the place of the last one's. */
export function withInvocationMembers(
  current: TeamConfig | null,
  { teamId, taskListId, style, squadId, members, now, ...invocation }: Invocation,
): TeamConfig {
  const leadName = sanitizeName(invocation.leadName)
  const kept = (current?.members ?? []).filter((member) => !isGuiTeamMember(member))
  for (const planned of members) {
    const name = sanitizeName(planned.name)
    const at = kept.findIndex((member) => member.name === name)
    const earlier = kept[at]
    const sessionFile = planned.sessionFile ?? earlier?.sessionFile
    const entry: TeamConfigMember = {
      name,
      role: 'worker',
      status: 'online',
      addedAt: earlier?.addedAt ?? now,
      lastSeenAt: now,
      ...(sessionFile && { sessionFile }),
      cwd: planned.cwd,
      meta: { ...earlier?.meta, ...planned.meta, source: GUI_TEAM_MEMBER_SOURCE, squadId },
    }
    if (earlier) kept[at] = entry
    else kept.push(entry)
  }
  if (!kept.some(({ role }) => role === 'lead')) {
    kept.unshift({ name: leadName, role: 'lead', status: 'online', addedAt: now, lastSeenAt: now })
  }
  const usedStyle = style || current?.style
  return {
    version: 1,
    teamId: current?.teamId ?? teamId,
    taskListId: current?.taskListId ?? taskListId,
    leadName,
    ...(usedStyle && { style: usedStyle }),
    ...(current?.hooks !== undefined && { hooks: current.hooks }),
    createdAt: current?.createdAt ?? now,
    updatedAt: now,
    members: kept,
  }
}

/** Null, and nothing to write, without a configuration or a member that was online. */
export function withGuiMembersOffline(
  current: TeamConfig | null,
  now: string,
  names: readonly string[],
): TeamConfig | null {
  const wanted = names.map(sanitizeName)
  const leaves = (member: TeamConfigMember) =>
    isGuiTeamMember(member) && member.status === 'online' && wanted.includes(member.name)
  if (!current?.members.some(leaves)) return null
  const members = current.members.map((member) =>
    leaves(member) ? { ...member, status: 'offline' as const, lastSeenAt: now } : member,
  )
  return { ...current, updatedAt: now, members }
}

export function workerSessionFile(config: TeamConfig | null, memberName: string): string | null {
  const name = sanitizeName(memberName)
  const worker = config?.members.find((member) => member.role === 'worker' && member.name === name)
  return worker?.sessionFile ?? null
}

/** Names that a new teammate can't have. */
export const takenWorkerNames = (config: TeamConfig | null): string[] =>
  (config?.members ?? [])
    .filter((member) => member.role === 'worker' && !isGuiTeamMember(member))
    .map(({ name }) => name)
