import { expect, test } from 'vitest'
import type { TeamPackageStatus } from '../../shared/types/teams'
import { offeredPackageAction } from './banners'

test.each([
  [{ updateAvailable: true }, null, false, 'upgrade'],
  [{ updateAvailable: true }, '1.4.0', false, null],
  [{ installedVersion: null }, null, false, 'install'],
  [{ installedVersion: null, updateAvailable: true }, null, false, 'upgrade'],
  [{ installedVersion: null, phase: 'installing' }, null, false, null],
  [{ installedVersion: null }, null, true, null],
  [{}, null, false, null],
] as const)('%o, dismissed %s, %s: offers %s', (status, dismissed, isInstallDismissed, offered) => {
  const installed = { phase: 'installed', installedVersion: '1.3.0', latestVersion: '1.4.0' }
  const full = { ...installed, updateAvailable: false, ...status } as TeamPackageStatus
  expect(offeredPackageAction(full, dismissed, isInstallDismissed)).toBe(offered)
})
