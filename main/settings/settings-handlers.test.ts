import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { request } from '../../test/requests'
import { configureGuiDataDir } from '../base/data-dir'
import { getSettingsPath } from './app-settings'
import { registerSettingsHandlers } from './settings-handlers'

test('a permission mode written by hand counts from when it shows, and the last one wins', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  configureGuiDataDir(folder)
  const modes: string[] = []
  registerSettingsHandlers({
    activeWorkspacePath: () => undefined,
    setVellExecutableOverride: () => expect.unreachable(),
    applyRunOnStartup: async () => {},
    setTrayEnabled: () => expect.unreachable(),
    applyDictationShortcut: () => {},
    applyPermissionMode: (mode) => modes.push(mode),
  })
  await request('settings:save', { permissionMode: 'trusted' })
  await request('settings:get-all')
  writeFileSync(getSettingsPath(), '{"permissionMode":"plan-readonly"}')
  expect(await request('settings:get-all')).toMatchObject({ permissionMode: 'plan-readonly' })
  expect(modes).toEqual(['trusted', 'plan-readonly'])

  await Promise.all([
    request('settings:get-all'),
    request('settings:save', { permissionMode: 'ask-edits' }),
    request('settings:get-all'),
  ])
  expect(modes).toEqual(['trusted', 'plan-readonly', 'ask-edits'])
})
