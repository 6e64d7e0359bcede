/*
 * Pins down two sets of pure rules: who is main and how names are kept apart in a set of
 * repositories, and how the results of a retry are merged into the earlier ones.
 */
import { expect, test } from 'vitest'
import type { RepoShipResult } from '../../../../shared/types/git'
import { addRepoSetMember, removeRepoSetMember, setMainRepoSetMember } from './repo-set-members'
import { failedRepoNames, mergeShipResults } from './ship-results'

const told = (members: ReturnType<typeof addRepoSetMember>) =>
  members.map(({ name, role }) => `${name} ${role}`)

test('a set always has one main repository, and a name for each', () => {
  // The first two names differ only in case, which counts as a clash: the second becomes API-2.
  const folders = ['/a/api', '/b/API', '/c/web'].map((path) => ({
    path,
    name: path.split('/').at(-1)!,
  }))
  const members = folders.reduce(addRepoSetMember, [] as ReturnType<typeof addRepoSetMember>)
  expect(told(members)).toEqual(['api main', 'API-2 linked', 'web linked'])
  // Removing the main one passes the role to the first that is left; removing a linked one changes
  // no roles.
  expect(told(removeRepoSetMember(members, 0))).toEqual(['API-2 main', 'web linked'])
  expect(told(removeRepoSetMember(members, 1))).toEqual(['api main', 'web linked'])
  expect(told(setMainRepoSetMember(members, 2))).toEqual(['api linked', 'API-2 linked', 'web main'])
  // The last one can go, and no main is made up for an empty set.
  expect(removeRepoSetMember(members.slice(0, 1), 0)).toEqual([])
})

test('a retry replaces what failed and adds what it met besides', () => {
  const shipped = (name: string): RepoShipResult => ({
    name,
    outcome: 'shipped',
    pullRequestUrl: null,
  })
  const failed = (name: string): RepoShipResult => ({
    ...shipped(name),
    outcome: 'failed',
    failedStep: 'link',
    error: 'no',
  })
  const earlier = { repos: [shipped('a'), failed('b'), shipped('c')] }
  // The new result of b takes the old one's place in the order, a and c stay, and d, unknown
  // before, goes to the end.
  const merged = mergeShipResults(earlier, { repos: [shipped('b'), failed('d')] })
  expect(merged.repos).toEqual([shipped('a'), shipped('b'), shipped('c'), failed('d')])
  expect(failedRepoNames(merged)).toEqual(['d'])
})
