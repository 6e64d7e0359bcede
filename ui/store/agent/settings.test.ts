import { expect, test } from 'vitest'
import { openStore, refusal } from '../testing'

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
