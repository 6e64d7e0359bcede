import { expect, test } from 'vitest'
import type { ModelsConfig, ModelsFileInfo } from '../../../shared/types/extensions'
import { held, openStore } from '../testing'

test('what is typed during a save stays, and stands on the file as it was written', async () => {
  const location: ModelsFileInfo = { engine: 'vell', file: '/models.json', name: 'models.json' }
  let config: ModelsConfig = { providers: { own: { headers: { team: '7' }, models: [] } } }
  const [answer, release] = held({ success: true as const })
  const { get, bridge, settle } = await openStore({
    'models:read': () => ({ config, location }),
    'models:write': (written) => {
      config = written
      return answer()
    },
  })
  await get().loadCustomModels()
  const { configToRows } = await import('../../model/agent-models/models-config')
  const [row] = configToRows(config)
  const draft = { location, basis: config, rows: [{ ...row!, key: 'mine' }] }
  get().editCustomModels(draft)
  const saved = get().saveCustomModels(draft)
  await settle()
  get().editCustomModels({ ...draft, rows: [{ ...draft.rows[0]!, baseUrl: 'later' }] })
  release()
  expect(await saved).toEqual({ ok: true })

  const kept = get().customModelsDrafts[location.file]!
  expect(kept.rows).toMatchObject([{ key: 'mine', baseUrl: 'later' }])
  const again = get().saveCustomModels(kept)
  await settle()
  release()
  await again
  expect(bridge.callsTo('models:write').at(-1)).toEqual([
    { providers: { mine: { headers: { team: '7' }, baseUrl: 'later', models: [] } } },
    'vell',
    { providers: { mine: { headers: { team: '7' }, models: [] } } },
  ])
  expect(get().customModelsDrafts).toEqual({})
})
