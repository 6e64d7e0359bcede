/*
 * Checks that leaving a theme keeps a choice drafted while the settings were still being saved.
 */
import { expect, test, vi } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../../shared/settings/app-settings'
import { held, openStore } from '../../../store/testing'

test('a theme that goes takes no choice along that was made meanwhile', async () => {
  const saved = { ...DEFAULT_SETTINGS, theme: 'mine' }
  // The save stays unanswered until release is called, which opens the gap in which the user can
  // choose again.
  const [answer, release] = held({ ...saved, theme: 'dark' })
  const { get, set, settle } = await openStore({ 'settings:save': answer })
  const setProperty = () => {}
  // Choosing themes applies them to the document element, so a minimal one stands in for the page.
  vi.stubGlobal('document', {
    documentElement: { style: { setProperty }, classList: { toggle() {} } },
  })
  const { leaveTheme } = await import('./theme-references')
  set({ settings: saved, settingsDraft: { theme: 'mine', systemDarkTheme: 'mine' } })
  const left = leaveTheme('mine', null)
  await settle()
  // Falls between the save and its answer, so leaveTheme must read the draft afresh afterwards.
  get().setSettingsDraft({ theme: 'nord' })
  release()
  await left
  // "nord" no longer names the theme that went and stays; the dark slot still did and gets its
  // default.
  expect(get().settingsDraft).toEqual({ theme: 'nord', systemDarkTheme: 'dark' })
})
