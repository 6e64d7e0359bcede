import { expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../shared/settings/app-settings'
import { held, openStore } from '../testing'

test('a new group of skills outlasts another setting that is saved at the same moment', async () => {
  const group = { id: 'g', name: 'Mine', skills: [], collapsed: false }
  const [earlier, answerEarlier] = held({ ...DEFAULT_SETTINGS, sidebarWidth: 300 })
  const [later, answerLater] = held({ ...DEFAULT_SETTINGS, skillGroups: [group] })
  const { get, set } = await openStore({
    'settings:save': (patch) => ('skillGroups' in patch ? later() : earlier()),
  })
  set({ settings: DEFAULT_SETTINGS })
  const saves = [get().saveSidebarWidth(300), get().updateSkillGroups(() => [group])]
  answerEarlier()
  await saves[0]
  answerLater()
  await saves[1]
  expect(get().settings?.skillGroups).toEqual([group])
})

test('project groups that are closed in quick succession all stay closed', async () => {
  let settings = DEFAULT_SETTINGS
  const { get, set } = await openStore({
    'settings:save': async (patch) => {
      settings = { ...settings, ...patch }
      return settings
    },
  })
  set({ settings })
  await Promise.all(['/a', '/b', '/c', '/b'].map(get().toggleSessionGroupCollapsed))
  expect(get().settings?.collapsedSessionGroups).toEqual(['/a', '/c'])
})
