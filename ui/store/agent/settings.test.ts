import { expect, test } from 'vitest'
import { held, openStore, refusal, runtime, sessionFile } from '../testing'

test('a model or level that the agent refuses is no new default', async () => {
  const refuse = () => refusal('no key')
  const { get, bridge, contents } = await openStore({
    'model:set': refuse,
    'model:cycle': refuse,
    'thinking:set-level': refuse,
    'thinking:cycle-level': refuse,
  })
  await get().setModel('provider', 'model')
  expect(contents().at(-1)).toMatch(/rror: no key$/)
  await get().cycleModel()
  await get().setThinkingLevel('high')
  await get().cycleThinkingLevel()
  expect(bridge.callsTo('settings:save')).toEqual([])
})

test('a new permission mode leaves alone the turn of a session shown meanwhile', async () => {
  const [late, finish] = held({} as never)
  const { get, bridge, settle } = await openStore({ 'settings:save': late })
  const changed = get().setPermissionMode('trusted')
  await settle()
  await get().switchSession(sessionFile('b'))
  get().handleSessionRuntime(runtime('b', { activity: 'working' }))
  expect(get().isStreaming).toBe(true)
  finish()
  await changed
  expect(bridge.callsTo('vell:restart')).toEqual([])
})
