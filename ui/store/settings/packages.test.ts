import { expect, test, vi } from 'vitest'
import type { InstalledPackage } from '../../../shared/types/extensions'
import { openStore } from '../testing'

test('a list counts for its own workspace, and an empty one tells when it failed', async () => {
  let packages: InstalledPackage[] = [
    { name: 'tool', source: 'npm:tool', type: 'package', version: null, path: '/' },
  ]
  let isBroken = false
  const { get, set } = await openStore({
    'package:list-installed': () => packages,
    'package:check-updates': () => {
      if (isBroken) throw new Error('qor plugin list failed: locked')
      return []
    },
  })
  const { selectPackagesPlace } = await import('./packages')
  const isHere = () => get().packagesPlace === selectPackagesPlace(get())
  expect(isHere()).toBe(false)
  await get().loadInstalledPackages()
  expect(isHere()).toBe(true)

  // Main has been asked for another workspace: a change would already reach that one.
  set({ awaitedWorkspaceId: 'next' })
  expect(isHere()).toBe(false)
  packages = []
  isBroken = true
  await get().loadInstalledPackages()
  await get().checkPackageUpdates()
  expect(isHere()).toBe(true)
  expect(get().packagesProblem).toBe('qor plugin list failed: locked')
  isBroken = false
  await get().checkPackageUpdates()
  expect(get().packagesProblem).toBeNull()
})

test('a list that fails after a success keeps its rows, and says that it failed', async () => {
  const tool = { name: 'tool', source: 'tool', type: 'package' as const, version: null, path: '/' }
  const list = vi.fn(() => [tool])
  const { get } = await openStore({ 'package:list-installed': list })
  await get().loadInstalledPackages()
  list.mockImplementationOnce(() => {
    throw new Error('locked')
  })
  await get().loadInstalledPackages()
  expect(get()).toMatchObject({ installedPackages: [tool], packagesProblem: 'locked' })
  await get().loadInstalledPackages()
  expect(get().packagesProblem).toBeNull()
})
