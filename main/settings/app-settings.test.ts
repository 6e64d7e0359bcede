import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../shared/settings/app-settings'
import { DEFAULT_KEYBOARD_SHORTCUTS } from '../../shared/settings/shortcuts'
import type { AppSettings } from '../../shared/types/settings'
import { configureGuiDataDir } from '../base/data-dir'
import { getSettingsPath, loadAppSettings, saveAppSettings } from './app-settings'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'settings-'))
  configureGuiDataDir(folder)
})

test('reading creates no file and fills in the folder of the workspace', async () => {
  expect(await loadAppSettings('/work/here')).toEqual({
    ...DEFAULT_SETTINGS,
    defaultCwd: '/work/here',
  })
  expect(await readdir(folder)).toEqual([])
})

test('saves that overlap all reach the file, beside keys of another version', async () => {
  await writeFile(getSettingsPath(), '{"vellEngine":"later","ofAnother":1}')
  const changes = [
    { fontSize: 20 },
    { theme: 'nord' },
    { sidebarWidth: 400 },
    { autoScroll: false },
  ]
  await Promise.all(changes.map(saveAppSettings))
  const stored = JSON.parse(await readFile(getSettingsPath(), 'utf8'))
  const expected = Object.assign({}, ...changes, { ofAnother: 1, vellEngine: 'later' })
  expect(stored).toEqual({ ...DEFAULT_SETTINGS, ...expected })
  expect((await loadAppSettings()).vellEngine).toBe('auto')
})

test('the last saved settings stand in for a damaged file', async () => {
  await saveAppSettings({ theme: 'nord' })
  await writeFile(getSettingsPath(), '{ "theme": "no')
  expect((await loadAppSettings()).theme).toBe('nord')
  await saveAppSettings({ fontSize: 18 })
  expect(await loadAppSettings()).toMatchObject({ theme: 'nord', fontSize: 18 })

  // By hand, which later slips.
  await writeFile(getSettingsPath(), '{"permissionMode":"plan-readonly"}')
  await loadAppSettings()
  await writeFile(getSettingsPath(), '{"permissionMode":"plan-readonly",,}')
  expect((await loadAppSettings()).permissionMode).toBe('plan-readonly')
  await saveAppSettings({ fontSize: 19 })
  expect(await loadAppSettings()).toMatchObject({ permissionMode: 'plan-readonly', fontSize: 19 })
})

test('settings behind a link outlast the folder that it leads to', async () => {
  const dotfiles = await mkdtemp(join(tmpdir(), 'dotfiles-'))
  await symlink(join(dotfiles, 'settings.json'), getSettingsPath())
  expect((await loadAppSettings()).theme).toBe('system')
  await saveAppSettings({ theme: 'nord' })
  await rm(dotfiles, { recursive: true })
  expect((await loadAppSettings()).theme).toBe('nord')
  await saveAppSettings({ fontSize: 18 })
  expect(await loadAppSettings()).toMatchObject({ theme: 'nord', fontSize: 18 })
})

test('a file that can’t be read for now is not taken for a damaged one', async () => {
  await mkdir(getSettingsPath())
  await expect(saveAppSettings({ fontSize: 18 })).rejects.toThrow('EISDIR')
  expect(await readdir(folder)).toEqual(['settings.json'])
})

test.each(['{ "theme": "no', '[]'])('a file that holds %s is kept aside', async (damaged) => {
  await writeFile(getSettingsPath(), damaged)
  expect((await loadAppSettings()).theme).toBe('system')
  await saveAppSettings({ fontSize: 20 })
  expect((await loadAppSettings()).fontSize).toBe(20)
  const aside = (await readdir(folder)).find((name) => name.includes('damaged'))
  expect(await readFile(join(folder, aside ?? ''), 'utf8')).toBe(damaged)
})

test.each([
  [[], 'Invalid keyboard shortcuts'],
  [{}, 'Invalid keyboard shortcut: modelSelector (invalid)'],
  [
    { ...DEFAULT_KEYBOARD_SHORTCUTS, sidebar: 'Mod+K' },
    'Invalid keyboard shortcut: commandPalette (duplicate)',
  ],
])('shortcuts %j are refused and nothing is written', async (shortcuts, message) => {
  const save = saveAppSettings({ shortcuts } as unknown as AppSettings)
  await expect(save).rejects.toThrow(message)
  expect(await readdir(folder)).toEqual([])
})
