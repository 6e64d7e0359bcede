import { expect, test } from 'vitest'
import { openStore, runtime, sessionFile } from '../store/testing'

test('three fast presses go three sessions on', async () => {
  const { get, set, bridge } = await openStore()
  // The store comes with modules of its own.
  const { goToSession } = await import('./moves')
  const tabs = ['e', 'd', 'c', 'b', 'a'].map((name) => [name, runtime(name)] as const)
  set({ sessionRuntimes: Object.fromEntries(tabs), activeSessionRuntimeId: 'a' })
  await Promise.all([1, 2, 3].map(() => goToSession(get(), 'next')))
  expect(bridge.callsTo('session:switch')).toEqual([[sessionFile('d'), expect.anything()]])
})
