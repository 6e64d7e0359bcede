import { expect, test } from 'vitest'
import { held, openStore, RUNNING, refusal, runtime, sessionFile } from '../testing'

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

test('an agent that is slow to refuse a model disturbs neither who types nor another chat', async () => {
  const [late, finish] = held(refusal('no key'))
  const { get, contents, settle } = await openStore({ 'model:set': late })
  const chosen = get().setModel('provider', 'model')
  expect(get().composerFocusRequested).toBe(true)
  await get().switchSession(sessionFile('b'))
  await settle()
  get().clearComposerFocusRequest()
  const before = contents()
  finish()
  await chosen
  expect(contents()).toEqual(before)
  expect(get().composerFocusRequested).toBe(false)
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

test('a new permission mode that the user confirms also stops an agent that may try again', async () => {
  const { get, bridge, settle } = await openStore({
    'settings:save': () => ({}) as never,
    'vell:restart': () => RUNNING,
  })
  get().handleSessionRuntime(runtime('a', { activity: 'failed', owesAnswer: true }))
  const changed = get().setPermissionMode('plan-readonly')
  await settle()
  get().resolveConfirm(true)
  await changed
  expect(bridge.callsTo('vell:restart')).toHaveLength(1)
})
