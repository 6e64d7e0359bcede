import { Menu } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { applyLanguageSetting } from '../settings/language'
import { createApplicationMenu, menuTemplate } from './menu'

test('the menu follows the language setting, standard items included', () => {
  onTestFinished(() => applyLanguageSetting('en'))
  const setMenu = vi.spyOn(Menu, 'setApplicationMenu')
  const menus = () => setMenu.mock.lastCall![0]!.items
  createApplicationMenu(() => {})
  expect(menus().map(({ label }) => label)).toEqual(['File', 'Edit', 'View', 'Window'])

  applyLanguageSetting('zh-Hans')
  expect(menus().map(({ label }) => label)).toEqual(['文件', '编辑', '查看', '窗口'])
  const labels = menus().flatMap(({ submenu }) => submenu!.items.map(({ label }) => label))
  expect(labels.filter((label) => label && !/^\p{Script=Han}/u.test(label))).toEqual([])
})

test.each([
  ['darwin', ['appMenu', 'File', 'Edit', 'View', 'Window']],
  ['win32', ['File', 'Edit', 'View', 'Window']],
])('the menus on %s', (platform, menus) => {
  expect(menuTemplate(() => {}, platform).map(({ role, label }) => role ?? label)).toEqual(menus)
})
