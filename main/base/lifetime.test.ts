import { expect, test } from 'vitest'
import { endAll, endsWithApp, stillLiving } from './lifetime'

test('all end in reverse order, also after a failure and what begins meanwhile', async () => {
  const ended: string[] = []
  endsWithApp('agents', () => ended.push('agents'))
  endsWithApp('broken', () => {
    throw new Error('stuck')
  })
  const takeBack = endsWithApp('gone', () => ended.push('gone'))
  endsWithApp('teams', async () => {
    await Promise.resolve()
    ended.push('teams')
    endsWithApp('late', () => ended.push('late'))
  })
  takeBack()
  expect(stillLiving()).toEqual(['agents', 'broken', 'teams'])
  await endAll()
  expect(ended).toEqual(['teams', 'late', 'agents'])
  expect(stillLiving()).toEqual([])
})
