/*
 * Puts the skills that match a query under their groups, or in a rest without a group, keeping the
 * order of both lists.
 */
import { matchesSearchTokens, searchTokens } from '../../../shared/extensions/package-search'
import type { SkillInfo } from '../../../shared/types/extensions'
import type { SkillGroup } from '../../../shared/types/settings'
import { skillGroupIdOf } from './skill-groups'

interface ArrangedSkills {
  groups: { group: SkillGroup; skills: SkillInfo[] }[]
  ungrouped: SkillInfo[]
}

/** The skills that a search finds, in their groups; a search leaves out groups without any. */
export function arrangeSkills(
  skills: SkillInfo[],
  groups: SkillGroup[],
  query: string,
): ArrangedSkills {
  const tokens = searchTokens(query)
  // The null key collects skills of no group. Every group gets its list before the loop, so the
  // lookup finds one for whatever id skillGroupIdOf returns, and groups that stay empty can still
  // be shown.
  const byGroup = new Map<string | null, SkillInfo[]>([[null, []]])
  for (const { id } of groups) byGroup.set(id, [])
  for (const skill of skills) {
    if (!matchesSearchTokens(`${skill.name} ${skill.description}`, tokens)) continue
    byGroup.get(skillGroupIdOf(groups, skill.name))!.push(skill)
  }
  const arranged = groups.map((group) => ({ group, skills: byGroup.get(group.id)! }))
  return {
    groups: tokens.length > 0 ? arranged.filter((one) => one.skills.length > 0) : arranged,
    ungrouped: byGroup.get(null)!,
  }
}
