import { foldText } from '../../../../shared/text/fold-text'
import type { TeamSnapshot } from '../../../../shared/types/teams'

export interface Teammate {
  /** The name that the team knows it by. */
  owner: string
  roleName: string
}

const MAX_MENTION_MEMBERS = 6

export const runningTeammates = (team: TeamSnapshot | undefined): Teammate[] =>
  (team?.members ?? [])
    .filter(({ status }) => status === 'running')
    .map(({ name, roleName }) => ({ owner: name, roleName }))

export function filterTeamMemberMentions(members: readonly Teammate[], query: string): Teammate[] {
  const wanted = foldText(query.trim())
  return members
    .filter(({ owner, roleName }) =>
      [roleName, owner].some((text) => foldText(text).includes(wanted)),
    )
    .slice(0, MAX_MENTION_MEMBERS)
}

export const teamAssigneeMention = (roleName: string): string => `@${roleName.trim()}`

/** Whom the user gave the whole task to; null when it is for the team. */
export function resolveTeamAssignment(
  text: string,
  mentioned: Teammate | null,
  members: readonly Teammate[],
): (Teammate & { task: string }) | null {
  const member = members.find(({ owner }) => owner === mentioned?.owner)
  if (!mentioned || !member) return null
  const mention = teamAssigneeMention(mentioned.roleName)
  const at = text.indexOf(mention)
  if (at < 0) return null
  const task = (text.slice(0, at) + text.slice(at + mention.length)).trim()
  return task ? { ...member, task } : null
}
