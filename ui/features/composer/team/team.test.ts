import { expect, test } from 'vitest'
import { openStore, refusal } from '../../../store/testing'
import { filterTeamMemberMentions, resolveTeamAssignment } from './team-assignment'

const tester = { owner: 'tester-2', roleName: 'Tester' }
const coder = { owner: 'coder', roleName: 'Coder' }

test.each([
  ['@Tester write the docs', tester, [coder, tester], 'write the docs'],
  ['write @Tester the docs', tester, [tester], 'write  the docs'],
  ['write the docs', tester, [tester], undefined],
  ['@Tester write the docs', tester, [coder], undefined],
  ['@Tester ', tester, [tester], undefined],
  ['@Tester write the docs', null, [tester], undefined],
])('%j is given to one teammate', (text, chosen, members, task) => {
  expect(resolveTeamAssignment(text, chosen, members)?.task).toBe(task)
})

test('teammates are found by role and name, six at the most', () => {
  const many = Array.from({ length: 7 }, (_, at) => ({ owner: `o${at}`, roleName: 'Role' }))
  expect(filterTeamMemberMentions(many, '')).toHaveLength(6)
  expect(filterTeamMemberMentions([coder, tester], 'ER-2')).toEqual([tester])
})

test.each([
  ['ince', 'İnceleyici'],
  ['İNCELEYİCİ', 'inceleyici'],
  ['SINAYICI', 'Sınayıcı'],
])('with the Turkish dotted and dotless i, %j finds the teammate %j', (query, roleName) => {
  const wanted = { owner: 'o1', roleName }
  expect(filterTeamMemberMentions([coder, wanted], query)).toEqual([wanted])
})

test('work that reaches no agent comes back in the user’s own words', async () => {
  const store = await openStore({ 'vell:start': () => refusal('no') as never })
  const { handToTeam } = await import('./hand-to-team')
  store.set({ vellStatus: 'stopped' })
  await handToTeam('tidy $t(team.x) up\n\nTask: all', { members: [] } as never)
  expect(store.get().takeReturnedDraft('w1')?.text).toBe('tidy $t(team.x) up\n\nTask: all')
})
