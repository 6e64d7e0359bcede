import { existsSync, mkdirSync, mkdtempSync, renameSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  getVellResolution,
  resetVellResolution,
  setVellExecutableOverride,
} from '../agent/find/cli'
import { vellInstalledCliPath, vellInstallRoot, vellReleaseDir } from '../agent/install-layout'
import { getSettingsPath, loadAppSettings } from '../settings/app-settings'
import { adoptDetectedAgent } from './first-run'

let home: string
const put = (file: string, text = '') => {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text, { mode: 0o755 })
  return file
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'first-run-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('PATH', join(home, 'bin'))
  vi.stubEnv('SHELL', '/bin/false')
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', join(home, 'data'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  resetVellResolution()
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

test('the first run settles on the agent that the user installed, not on a namesake', async () => {
  put(join(home, 'bin/qor'), '#!/bin/sh\necho usage: qor FILE')
  await adoptDetectedAgent(await loadAppSettings())
  expect(existsSync(getSettingsPath())).toBe(false)

  resetVellResolution()
  const qor = put(join(home, '.local/bin/qor'), '#!/bin/sh\necho 1.2.3')
  await adoptDetectedAgent(await loadAppSettings())
  expect(await loadAppSettings()).toMatchObject({ vellExecutablePath: qor, vellEngine: 'qor' })
})

test('the shipped agent is found also after an update has replaced it', async () => {
  const release = (version: string) => vellReleaseDir(vellInstallRoot(), version)
  put(vellInstalledCliPath(vellInstallRoot(), '1.3.0'))
  await adoptDetectedAgent(await loadAppSettings())

  renameSync(release('1.3.0'), release('1.4.0'))
  const { vellExecutablePath, vellEngine } = await loadAppSettings()
  setVellExecutableOverride(vellExecutablePath, vellEngine)
  expect(await getVellResolution()).toMatchObject({
    script: vellInstalledCliPath(vellInstallRoot(), '1.4.0'),
    source: 'bundled',
    rejectedOverride: null,
  })
})
