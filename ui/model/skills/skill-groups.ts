/*
 * Edits the list of skill groups without changing the list or the groups passed in: each edit
 * returns a new array, in which groups that aren't concerned stay the same objects. Renaming and
 * folding go through one helper that finds the group by its id. An edit that can't be done, such
 * as one with a blank name, gives a plain copy.
 */
import { cleanSkillGroupName } from '../../../shared/settings/app-settings'
import type { SkillGroup } from '../../../shared/types/settings'

const changeGroup = (
  groups: SkillGroup[],
  id: string,
  change: (group: SkillGroup) => Partial<SkillGroup>,
): SkillGroup[] => groups.map((group) => (group.id === id ? { ...group, ...change(group) } : group))

export function addSkillGroup(groups: SkillGroup[], id: string, name: string): SkillGroup[] {
  const cleanName = cleanSkillGroupName(name)
  // Ids stay unique, since changeGroup would otherwise change several groups at once.
  if (cleanName === null || groups.some((group) => group.id === id)) return [...groups]
  return [...groups, { id, name: cleanName, skills: [], collapsed: false }]
}

export function renameSkillGroup(groups: SkillGroup[], id: string, name: string): SkillGroup[] {
  const cleanName = cleanSkillGroupName(name)
  return cleanName === null ? [...groups] : changeGroup(groups, id, () => ({ name: cleanName }))
}

export const removeSkillGroup = (groups: SkillGroup[], id: string): SkillGroup[] =>
  groups.filter((group) => group.id !== id)

export function moveSkillGroup(groups: SkillGroup[], id: string, direction: -1 | 1): SkillGroup[] {
  const from = groups.findIndex((group) => group.id === id)
  const to = from + direction
  const moved = [...groups]
  // An unknown id gives a from of -1, which must stop here because splice would count it from the
  // end.
  if (from < 0 || to < 0 || to >= groups.length) return moved
  // The inner splice takes the group out first. In [a, b], moving b up has from 1 and to 0 and
  // gives [b, a].
  moved.splice(to, 0, ...moved.splice(from, 1))
  return moved
}

export const toggleSkillGroupCollapsed = (groups: SkillGroup[], id: string): SkillGroup[] =>
  changeGroup(groups, id, ({ collapsed }) => ({ collapsed: !collapsed }))

/** A skill is in one group at most; without a group it is taken out of all. */
export const assignSkillToGroup = (
  groups: SkillGroup[],
  skill: string,
  groupId: string | null,
): SkillGroup[] =>
  groups.map((group) => {
    const isTarget = group.id === groupId
    if (!isTarget && !group.skills.includes(skill)) return group
    // Also done in the target, so that assigning a skill again moves it to the end and doesn't
    // list it twice.
    const others = group.skills.filter((name) => name !== skill)
    return { ...group, skills: isTarget ? [...others, skill] : others }
  })

export const skillGroupIdOf = (groups: SkillGroup[], skill: string): string | null =>
  groups.find(({ skills }) => skills.includes(skill))?.id ?? null
