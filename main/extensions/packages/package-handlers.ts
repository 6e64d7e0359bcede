import { t } from '../../../shared/i18n'
import { filterCatalog } from '../../../shared/package-search'
import { check, isString } from '../../base/arguments'
import { handle } from '../../base/handle'
import type { WorkspaceManager } from '../../workspaces/workspace-manager'
import { activeEngineKind } from '../active-engine'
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
  /** Also after a failure, which may have changed something. */
  onChanged?: () => void
}): void {
  const here = async (): Promise<PackagePlace> => {
    const cwd = workspaceManager.getActiveWorkspace()?.path ?? process.cwd()
    return { cwd, engine: await activeEngineKind(workspaceManager) }
  }

  handle('package:list-installed', async () => listInstalledPackages(await here()))
  handle('package:install', async (spec) => {
    checkSpec(spec)
    return installPackage(spec, await here()).finally(onChanged)
  })
  handle('package:remove', async (spec) => {
    checkSpec(spec)
    return removePackage(spec, await here()).finally(onChanged)
  })
  handle('package:update', async (spec) => {
    checkSpec(spec)
    return updatePackage(spec, await here()).finally(onChanged)
  })
  handle('package:update-all', async () => updateAllPackages(await here()).finally(onChanged))
  handle('package:check-updates', async () => checkPackageUpdates(await here()))
  handle('package:catalog-fetch', async (query) =>
    filterCatalog(await fetchPackageCatalog(), isString(query) ? query : undefined),
  )
}
