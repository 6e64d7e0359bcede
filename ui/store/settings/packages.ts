import type { CliRunResult } from '../../../shared/types/agent'
import type {
  CatalogPackage,
  InstalledPackage,
  PackageUpdate,
  SkillInfo,
} from '../../../shared/types/extensions'
import { formatIpcError } from '../../failures'
import { t } from '../../i18n'
import { createStaleGuard } from '../stale-guard'
import type { AppStore, Slice } from '../store'

interface PackageNotification {
  type: 'success' | 'error'
  message: string
}

export interface PackagesSlice {
  installedPackages: InstalledPackage[]
  /** Whose they are; each workspace and engine has packages of its own. */
  packagesPlace: string | null
  /** Why the agent could not tell its packages: an empty or old list would pass for true. */
  packagesProblem: string | null
  catalogPackages: CatalogPackage[]
  packageLoading: boolean
  catalogLoading: boolean
  packageNotification: PackageNotification | null
  packageUpdates: PackageUpdate[]
  packageUpdatesChecking: boolean
  installedSkills: SkillInfo[]
  loadInstalledPackages: () => Promise<void>
  installPackage: (spec: string) => Promise<void>
  removePackage: (spec: string) => Promise<void>
  updatePackage: (spec: string) => Promise<void>
  updateAllPackages: () => Promise<void>
  checkPackageUpdates: () => Promise<void>
  loadCatalog: () => Promise<void>
  clearPackageNotification: () => void
  loadSkills: () => Promise<void>
}

/** Whose packages a change would reach now; another's list may still be shown. */
export const selectPackagesPlace = ({
  activeWorkspace,
  awaitedWorkspaceId,
  vellEngine,
}: Pick<AppStore, 'activeWorkspace' | 'awaitedWorkspaceId' | 'vellEngine'>): string =>
  `${vellEngine} ${awaitedWorkspaceId ?? activeWorkspace?.id}`

const updateChecks = createStaleGuard()
const installedLoads = createStaleGuard()
const skillLoads = createStaleGuard()

export const createPackagesSlice: Slice<PackagesSlice> = (set, get) => {
  let running = 0
  const change = async (
    run: () => Promise<CliRunResult>,
    texts: { done: string; failed: string },
  ) => {
    running++
    set({ packageLoading: true, packageNotification: null })
    try {
      // A command that was cut off may have done its work all the same.
      const { success, output } = await run().finally(get().loadInstalledPackages)
      set({
        packageNotification: success
          ? { type: 'success', message: texts.done }
          : { type: 'error', message: output || texts.failed },
      })
    } catch (error) {
      set({ packageNotification: { type: 'error', message: formatIpcError(error) } })
    } finally {
      running--
      set({ packageLoading: running > 0 })
      void get().loadSkills()
    }
  }

  return {
    installedPackages: [],
    packagesPlace: null,
    packagesProblem: null,
    catalogPackages: [],
    packageLoading: false,
    catalogLoading: false,
    packageNotification: null,
    packageUpdates: [],
    packageUpdatesChecking: false,
    installedSkills: [],
    loadInstalledPackages: async () => {
      const isLatest = installedLoads.begin()
      const packagesPlace = selectPackagesPlace(get())
      try {
        const installedPackages = await window.vellDesktop.packages.listInstalled()
        if (isLatest()) set({ installedPackages, packagesPlace, packagesProblem: null })
      } catch (error) {
        if (!isLatest()) return
        // The list known before stays shown, unless it is another's.
        const installedPackages =
          get().packagesPlace === packagesPlace ? get().installedPackages : []
        set({ installedPackages, packagesPlace, packagesProblem: formatIpcError(error) })
      }
    },
    installPackage: (spec) =>
      change(() => window.vellDesktop.packages.install(spec), {
        done: t('store.messages.installedPackage', { spec }),
        failed: t('store.messages.installFailed'),
      }),
    removePackage: (spec) =>
      change(() => window.vellDesktop.packages.remove(spec), {
        done: t('store.messages.removedPackage', { spec }),
        failed: t('store.messages.removePackageFailed'),
      }),
    updatePackage: async (spec) => {
      await change(() => window.vellDesktop.packages.update(spec), {
        done: t('store.messages.updatedPackage', { spec }),
        failed: t('store.messages.updatePackageFailed'),
      })
      await get().checkPackageUpdates()
    },
    updateAllPackages: async () => {
      await change(() => window.vellDesktop.packages.updateAll(), {
        done: t('store.messages.updatedAllPackages'),
        failed: t('store.messages.updatePackageFailed'),
      })
      // Some may be up to date even when the whole failed.
      await get().checkPackageUpdates()
    },
    checkPackageUpdates: async () => {
      const isLatest = updateChecks.begin()
      set({ packageUpdatesChecking: true })
      try {
        const packageUpdates = await window.vellDesktop.packages.checkUpdates()
        if (isLatest()) set({ packageUpdates, packagesProblem: null })
      } catch (error) {
        // The updates known before stay shown. Only a list that can't be had fails this.
        if (isLatest()) set({ packagesProblem: formatIpcError(error) })
      } finally {
        if (isLatest()) set({ packageUpdatesChecking: false })
      }
    },
    loadCatalog: async () => {
      set({ catalogLoading: true })
      try {
        set({ catalogPackages: await window.vellDesktop.packages.fetchCatalog() })
      } catch {
        // The catalogue known before stays shown.
      } finally {
        set({ catalogLoading: false })
      }
    },
    clearPackageNotification: () => set({ packageNotification: null }),
    loadSkills: async () => {
      const isLatest = skillLoads.begin()
      try {
        const installedSkills = await window.vellDesktop.skills.list()
        if (isLatest()) set({ installedSkills })
      } catch {
        // The skills known before stay shown.
      }
    },
  }
}
