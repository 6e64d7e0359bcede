/*
 * Checks the functions that edit skill groups, the sorting of skills into them and the limit on
 * drawn rows. The cases share one list of two groups and compare ids, names or whole lists. Where
 * it matters that nothing was touched, the very same object is expected.
 */
import { expect, test } from 'vitest'
import type { SkillInfo } from '../../../shared/types/extensions'
import type { SkillGroup } from '../../../shared/types/settings'
import { arrangeSkills } from './arrange-skills'
import {
  addSkillGroup,
  assignSkillToGroup,
  moveSkillGroup,
  removeSkillGroup,
  renameSkillGroup,
  skillGroupIdOf,
  toggleSkillGroupCollapsed,
} from './skill-groups'
import { skillsToDraw } from './skill-sources'

const group = (id: string, skills: string[] = []): SkillGroup => ({
  id,
  name: id,
  skills,
  collapsed: false,
})
const skill = (name: string, description = ''): SkillInfo => ({
  name,
  description,
  path: `/${name}/SKILL.md`,
  source: 'project',
  enabled: true,
})
/**
 * Shared by all the cases, which works because the functions return new lists and leave this one
 * as it is.
 */
const GROUPS = [group('a', ['x', 'y']), group('b', ['z'])]

// The ids are joined into one string, so a row checks at once which groups are left and in which
// order.
test.each([
  ['a new one is cleaned', addSkillGroup(GROUPS, 'c', `  ${'n'.repeat(59)} more`), 'a b c'],
  ['a blank name makes none', addSkillGroup(GROUPS, 'c', '  '), 'a b'],
  ['a known id makes none', addSkillGroup(GROUPS, 'a', 'again'), 'a b'],
  ['the last moves up', moveSkillGroup(GROUPS, 'b', -1), 'b a'],
  ['the first moves no further', moveSkillGroup(GROUPS, 'a', -1), 'a b'],
  ['the last moves no further', moveSkillGroup(GROUPS, 'b', 1), 'a b'],
  ['an unknown one moves nothing', moveSkillGroup(GROUPS, 'c', 1), 'a b'],
  ['one is removed', removeSkillGroup(GROUPS, 'a'), 'b'],
])('of the groups, %s', (_, groups, ids) => {
  expect(groups.map(({ id }) => id).join(' ')).toBe(ids)
})

test('a group changes its name and folds', () => {
  // The spaces in front are dropped, and so is all that follows the 59 letters, the space
  // included.
  expect(addSkillGroup([], 'c', `  ${'n'.repeat(59)} more`)[0]!.name).toBe('n'.repeat(59))
  expect(renameSkillGroup(GROUPS, 'b', ' New ')[1]!.name).toBe('New')
  expect(renameSkillGroup(GROUPS, 'b', ' ')).toEqual(GROUPS)
  expect(toggleSkillGroupCollapsed(GROUPS, 'b').map(({ collapsed }) => collapsed)).toEqual([
    false,
    true,
  ])
})

test('a skill is in one group at most, the last that it was put into', () => {
  const moved = assignSkillToGroup([...GROUPS, group('c')], 'x', 'b')
  // The skill leaves group a and lands behind z, since the target appends it.
  expect(moved.map(({ skills }) => skills)).toEqual([['y'], ['z', 'x'], []])
  expect(skillGroupIdOf(moved, 'x')).toBe('b')
  const untouched = assignSkillToGroup(GROUPS, 'z', null)
  // Group a neither held z nor receives it, so it has to be the same object and not just an equal
  // one.
  expect(untouched[0]).toBe(GROUPS[0])
  expect(skillGroupIdOf(untouched, 'z')).toBeNull()
})

test('skills keep their own order in groups, and a search leaves out groups without any', () => {
  const skills = [skill('y', 'Finds bugs'), skill('free'), skill('x', 'Writes')]
  const names = (query: string) => {
    const { groups, ungrouped } = arrangeSkills(skills, GROUPS, query)
    const shown = groups.map((one) => [one.group.id, ...one.skills.map(({ name }) => name)])
    return [...shown, ungrouped.map(({ name }) => name)]
  }
  // A blank query has no search words, so group b is listed although it is empty. The last entry
  // is the list without a group.
  expect(names(' ')).toEqual([['a', 'y', 'x'], ['b'], ['free']])
  // A skill must match both words, in either case and in name or description; only y does.
  expect(names('BUGS y')).toEqual([['a', 'y'], []])
  expect(names('nothing')).toEqual([[]])
})

test('a project that is full of skills hides none of the user’s own', () => {
  const many = Array.from({ length: 1100 }, (_, index) => skill(`s${index}`))
  const own: SkillInfo = { ...skill('own'), source: 'global' }
  const drawn = skillsToDraw([...many, own])
  // Of the 1100 project skills 1000 are left, and the global one is counted separately.
  expect(drawn).toHaveLength(1001)
  expect(drawn).toContain(own)
})
