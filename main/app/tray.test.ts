import { expect, test } from 'vitest'
import { shouldHideToTray } from './tray'
import { detectLinuxTrayHost } from './tray-host'

test.each([
  [{}, true],
  [{ platform: 'win32' }, true],
  [{ platform: 'darwin' }, false],
  [{ isQuitting: true }, false],
  [{ enabled: false }, false],
  [{ trayAvailable: false }, false],
])('a close with %o hides the window: %s', (change, hides) => {
  const state = { isQuitting: false, enabled: true, platform: 'linux', trayAvailable: true }
  expect(shouldHideToTray({ ...state, ...change })).toBe(hides)
})

const yes = 'method return\n   boolean true\n'
const no = 'method return\n   variant  boolean false\n'
test.each([
  [yes, yes, true],
  [yes, no, false],
  [yes, '', true],
  [no, yes, false],
  ['', yes, false],
])('watcher %j with host %j: %s', async (watcher, host, expected) => {
  const call = async (args: string[]) => (args.includes('/StatusNotifierWatcher') ? host : watcher)
  expect(await detectLinuxTrayHost(call)).toBe(expected)
})
