import { teammateNameForRole } from '../../../shared/teams/spawn-plan'
import type {
  TeamRole,
  TeamSettingsReport,
  TeamSquad,
  TeamSquadMember,
} from '../../../shared/types/teams'

export const createTeamSquadDraft = (id: string, now: string): TeamSquad => ({
  version: 1,
  id,
  name: '',
  description: '',
  style: '',
  autoSummarize: true,
  workspacePath: '',
  members: [],
  createdAt: now,
  updatedAt: now,
})

export const teamSettingsEnv = (report: TeamSettingsReport | null, key: string): string =>
  report?.env.find((row) => row.key === key)?.value ?? ''

export interface RosterRow extends TeamSquadMember {
  /** Null for one that the library no longer has; it joins no team. */
  joins: { role: TeamRole; name: string } | null
}

/** The members with the names that they join under. */
export function rosterRows(
  members: readonly TeamSquadMember[],
  roles: readonly TeamRole[],
): RosterRow[] {
  const taken: string[] = []
  return members.map((member) => {
    const role = roles.find(({ id }) => id === member.roleId)
    if (!role) return { ...member, joins: null }
    const name = teammateNameForRole(role, taken)
    taken.push(name)
    return { ...member, joins: { role, name } }
  })
}

/** With the one at `from` taken to `to`; unchanged where that lies outside. */
export function withMoved<Item>(items: readonly Item[], from: number, to: number): Item[] {
  const moved = [...items]
  const [item] = to >= 0 && to < items.length ? moved.splice(from, 1) : []
  if (item !== undefined) moved.splice(to, 0, item)
  return moved
}
