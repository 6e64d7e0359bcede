/*
 * Brings squad data of unknown shape into a whole TeamSquad and collects what is wrong with it.
 * The members are read first, from the current or the older form, then the plain fields are
 * trimmed or given defaults. Saving adds the checks that need more than the squad itself: other
 * squads, known roles and the workspace folder on disk. Apart from a squad that is no object,
 * faults are returned as issues and not thrown.
 */
import { isAbsolute } from 'node:path'
import {
  isTeamId,
  TEAM_MEMBER_PERMISSIONS,
  TEAM_SQUAD_WORKSPACE_MAX,
} from '../../../shared/teams/role-rules'
import { normalizeTeamStyleId } from '../../../shared/teams/team-settings'
import type { TeamIssue, TeamSquad, TeamSquadMember } from '../../../shared/types/teams'
import { isRecord, toText } from '../../../shared/values'
import { check, isString } from '../../base/arguments'
import { isFolder } from '../../base/exists'
import { identityIssues } from './identity'
import { choiceOf, trimmed } from './normalize'

type Roster = { members: TeamSquadMember[]; issues: TeamIssue[] }

/**
 * The callback turns an entry into a pair of role id and wanted permission. Order and repeated
 * roles are kept.
 */
function readMembers(raw: unknown, toMember: (entry: unknown) => unknown[]): Roster {
  const members: TeamSquadMember[] = []
  const issues: TeamIssue[] = []
  for (const entry of Array.isArray(raw) ? raw : []) {
    const [id, wanted] = toMember(entry)
    const roleId = trimmed(id)
    // Without a role id the entry is dropped, while an unknown permission keeps the member and
    // falls back to 'readOnly'.
    if (!roleId) {
      issues.push({ code: 'roleInvalid' })
      continue
    }
    const permission = choiceOf(wanted, TEAM_MEMBER_PERMISSIONS, 'readOnly' as const)
    if (permission.unknown !== null) {
      issues.push({ code: 'permissionUnknown', detail: permission.unknown })
    }
    members.push({ roleId, permission: permission.value })
  }
  return { members, issues }
}

/** Files from before members had permissions list their roles alone. */
function readRoster({ members: raw, roles }: Record<string, unknown>): Roster {
  const roster = readMembers(raw, (entry) =>
    isRecord(entry) ? [entry.roleId, entry.permission] : [],
  )
  // The older list counts only if no member could be read. Issues of the newer list are kept even
  // then: members [{ roleId: ' ' }] with roles ['a'] give the member 'a' and one roleInvalid.
  if (roster.members.length > 0) return roster
  // These entries have no permission, so each member gets 'readOnly' without an issue.
  const legacy = readMembers(roles, (roleId) => [roleId])
  return { members: legacy.members, issues: [...roster.issues, ...legacy.issues] }
}

export function normalizeTeamSquad(
  raw: unknown,
  now = new Date().toISOString(),
): { squad: TeamSquad; issues: TeamIssue[] } {
  const input = isRecord(raw) ? raw : {}
  const { members, issues } = readRoster(input)
  const style = normalizeTeamStyleId(input.style)
  // Absent, null and '' all mean that no style was chosen; other values without a known style are
  // reported and stored as ''.
  const isStyleFault = !style && ![undefined, null, ''].includes(input.style as null)
  // The path is not trimmed, since blanks can belong to a folder name; only a path of nothing but
  // blanks becomes ''.
  const path = isString(input.workspacePath) ? input.workspacePath : ''
  return {
    squad: {
      version: 1,
      id: trimmed(input.id),
      name: trimmed(input.name),
      description: trimmed(input.description),
      style: style ?? '',
      autoSummarize: input.autoSummarize !== false,
      workspacePath: path.trim() ? path.slice(0, TEAM_SQUAD_WORKSPACE_MAX) : '',
      members,
      createdAt: trimmed(input.createdAt) || now,
      updatedAt: trimmed(input.updatedAt) || now,
    },
    issues: isStyleFault
      ? [...issues, { code: 'styleUnknown', detail: toText(input.style) }]
      : issues,
  }
}

interface SquadContext {
  otherSquads: readonly TeamSquad[]
  roleIds: readonly string[]
  /** The stored squad that this one replaces. */
  idFromDirectory?: string
}

function validateTeamSquad(squad: TeamSquad, context: SquadContext): TeamIssue[] {
  return [
    ...identityIssues(squad, context.otherSquads, context.idFromDirectory),
    ...(squad.members.length === 0 ? [{ code: 'membersRequired' }] : []),
    ...squad.members
      .filter(({ roleId }) => !isTeamId(roleId) || !context.roleIds.includes(roleId))
      .map(({ roleId }) => ({ code: 'roleUnknown', detail: roleId })),
  ]
}

/** Without a folder of its own, a team works in that of its leader. */
export const hasUsableWorkspace = async ({ workspacePath: path }: TeamSquad): Promise<boolean> =>
  path === '' || (isAbsolute(path) && (await isFolder(path)))

export async function validateSquadSave(
  rawSquad: unknown,
  context: SquadContext,
): Promise<{ squad: TeamSquad; issues: TeamIssue[] }> {
  check(isRecord(rawSquad), 'team must be an object')
  const { squad, issues } = normalizeTeamSquad(rawSquad)
  const found = [...issues, ...validateTeamSquad(squad, context)]
  // The path '' passes, and a relative one such as 'projects/app' is refused without a look at the
  // disk.
  if (!(await hasUsableWorkspace(squad))) {
    found.push({ code: 'workspaceInvalid', detail: squad.workspacePath })
  }
  return { squad, issues: found }
}
