/*
 * Pins which texts find a teammate, the order of the stages and the exact words of each refusal.
 */
import { expect, test } from 'vitest'
import { planChainStages } from './plan-chain'

const members = [
  { name: 'scout', roleId: 'r-1', roleName: 'Scout' },
  { name: 'reviewer-2', roleId: 'r-2', roleName: 'Reviewer' },
]
const task = (assignee: string) => ({ subject: `For ${assignee}`, description: 'Do it.', assignee })
/**
 * Gives the owners joined by commas or else the error text, so one table can hold both outcomes.
 */
const plan = (assignees: string[], onlyAssignee?: string) => {
  const planned = planChainStages({ tasks: assignees.map(task), members, onlyAssignee })
  return planned.ok ? planned.stages.map(({ owner }) => owner).join() : planned.error
}
/**
 * The roster that ends each refusal in the table, in the order of the members.
 */
const EXPECTED = ' Expected: Scout (scout), Reviewer (reviewer-2).'

test.each([
  [['  REVIEWER ', 'r-1'], undefined, 'scout,reviewer-2'],
  [['scout'], 'Scout', 'scout'],
  [
    ['scout', 'scout'],
    undefined,
    `More than one task is assigned to scout. Every teammate needs one task. Missing: Reviewer (reviewer-2).${EXPECTED}`,
  ],
  [
    ['R-1', 'reviewer'],
    undefined,
    `Unknown assignee "R-1". Every teammate needs one task. Missing: Scout (scout).${EXPECTED}`,
  ],
  [
    ['scout', 'reviewer'],
    'scout',
    `The user assigned this task to Scout (scout) alone: send exactly one task.${EXPECTED}`,
  ],
  [
    ['reviewer'],
    'scout',
    `The task must be assigned to Scout (scout), the teammate the user @-mentioned.${EXPECTED}`,
  ],
])('tasks for %j, only for %s: %s', (assignees, only, outcome) => {
  // Role ids are compared with their case, so "R-1" finds nobody, while "reviewer" finds
  // reviewer-2 by its role. Scout is then left without a task, and both problems stand in one
  // error.
  expect(plan(assignees, only)).toBe(outcome)
})

test('two teammates of one role are told apart by their names', () => {
  const twins = ['scout', 'scout-2'].map((name) => ({ name, roleId: 'r-1', roleName: 'Scout' }))
  const planFor = (...assignees: string[]) =>
    planChainStages({ tasks: assignees.map(task), members: twins })
  // The tasks come in the opposite order, yet the stages follow the members. "scout" is also the
  // role of both, but as a name it fits only the first.
  expect(planFor('scout-2', 'scout')).toMatchObject({
    stages: [
      { owner: 'scout', subject: 'For scout' },
      { owner: 'scout-2', subject: 'For scout-2' },
    ],
  })
  // The role id fits both twins, so it can't choose between them.
  expect(planFor('r-1', 'scout-2')).toMatchObject({
    error: expect.stringContaining('"r-1" matches more than one teammate'),
  })
})
