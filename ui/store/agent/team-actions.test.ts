import { expect, test } from 'vitest'
import { held, openStore } from '../testing'
import { shownTeamAction } from './team-actions'

test('a start that fails is told in its own session, and one that was called off in none', async () => {
  const failure = { ok: false as const, code: 'spawnFailed' as const, detail: 'scout', report: {} }
  const [start, release] = held(failure)
  const { get, set } = await openStore({
    'team-active:start': start,
    'team-active:stop': () => ({}),
  })
  const shownIn = (runtimeId: string) => {
    set({ activeSessionRuntimeId: runtimeId })
    return shownTeamAction(get())
  }
  const failed = get().startTeam('a', 'squad')
  expect([shownIn('a').doing, shownIn('b').doing]).toEqual(['start', null])
  release()
  await failed
  expect(shownIn('a')).toEqual({ doing: null, error: 'Could not start the team: scout' })
  expect(shownIn('b').error).toBe(null)

  const calledOff = get().startTeam('a', 'squad')
  await get().stopTeam('a')
  expect(shownIn('a')).toEqual({ doing: null, error: null })
  release()
  await calledOff
  expect(shownIn('a').error).toBe(null)
})
