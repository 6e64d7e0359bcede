import { expect, test } from 'vitest'
import { eventually } from '../../../test/eventually'
import { openStore, RUNNING, runtime, sessionFile } from '../testing'

test('a prompt whose turn ended behind another session goes out on return', async () => {
  const { get, set, bridge, settle } = await openStore()
  set({ isStreaming: true })
  get().queuePrompt('w1', 'next', [])
  await get().switchSession(sessionFile('b'))
  await settle()
  expect(bridge.callsTo('vell:prompt')).toEqual([])
  await get().switchSession(sessionFile('a'))
  await eventually(() => expect(bridge.callsTo('vell:prompt')).toMatchObject([['next', undefined]]))
  expect(get().sendQueues).toEqual({})
})

test('a prompt written while the agent restarts goes out though the session gets another file', async () => {
  const { get, bridge } = await openStore()
  const restarting = runtime('a', { status: 'starting', pid: null })
  get().handleSessionRuntime(restarting)
  get().queuePrompt('w1', 'first', [])
  get().handleSessionRuntime({ ...restarting, ...RUNNING, sessionPath: sessionFile('anew') })
  await eventually(() =>
    expect(bridge.callsTo('vell:prompt')).toMatchObject([['first', undefined]]),
  )
})
