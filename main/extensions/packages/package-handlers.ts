import { filterCatalog } from '../../../shared/extensions/package-search'
import { t } from '../../../shared/i18n'
import { check, isString } from '../../base/arguments'
import { handle } from '../../base/handle'
import { expectAnswer } from '../../base/silent-drive'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import { engineKindOf } from '../engine-kind'
import { fetchPackageCatalog } from './catalog'
import {
  checkPackageUpdates,
  installPackage,
  listInstalledPackages,
  type PackagePlace,
  removePackage,
  updateAllPackages,
  updatePackage,
} from './packages'
import { isValidPackageSpec } from './sources'

function checkSpec(spec: unknown): asserts spec is string {
  check(isString(spec), 'packageSpec must be a string')
  check(isValidPackageSpec(spec), t('errors.packages.invalidSpec'))
}

/** The packages of the agent in front of the user, and the catalogue of those to be had. */
export function registerPackageHandlers({
  workspaceManager,
  onChanged = () => {},
}: {
  workspaceManager: Pick<WorkspaceManager, 'getActiveVellManager' | 'getActiveWorkspace'>
  /** After the last of several, also when it failed: it may have changed something. */
  onChanged?: () => void
}): void {
  const here = async (): Promise<PackagePlace> => {
    const cwd = workspaceManager.getActiveWorkspace()?.path ?? process.cwd()
    await expectAnswer(cwd)
    return { cwd, engine: await engineKindOf(workspaceManager.getActiveVellManager()) }
  }

  let running = 0
  const change = async <Result>(work: (place: PackagePlace) => Promise<Result>) => {
    running++
    try {
      return await work(await here())
    } finally {
      running--
      if (running === 0) onChanged()
    }
  }

  handle('package:list-installed', async () => listInstalledPackages(await here()))
  handle('package:install', async (spec) => {
    checkSpec(spec)
    return change((place) => installPackage(spec, place))
  })
  handle('package:remove', async (spec) => {
    checkSpec(spec)
    return change((place) => removePackage(spec, place))
  })
  handle('package:update', async (spec) => {
    checkSpec(spec)
    return change((place) => updatePackage(spec, place))
  })
  handle('package:update-all', () => change(updateAllPackages))
  handle('package:check-updates', async () => checkPackageUpdates(await here()))
  handle('package:catalog-fetch', async (query) =>
    filterCatalog(await fetchPackageCatalog(), isString(query) ? query : undefined),
  )
}
