/*
 * Unpacks the agent archive that ships with the application into a release folder named after its
 * version. `install` works in a staging folder beside the releases, checks it, swaps it into place
 * and only then deletes older releases, so a failure before the swap leaves the previous state
 * usable. Failures are kept in `error` and reported through the status, not thrown. At start-up
 * `startVellAgentInstall` runs this in the background, and `awaitVellAgentInstalled` lets others
 * wait for it.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pathsEqual } from '../../../shared/paths'
import { messageOf } from '../../../shared/values'
import { type AppLog, appLog } from '../../base/app-log'
import { isPathWithin } from '../../base/confinement'
import { swapFolder } from '../../base/swap-folder'
import { getVellCli, resetVellResolution } from '../find/cli'
import {
  APP_RELEASE_PATTERN,
  VELL_AGENT_PACKAGE_NAME,
  VELL_CLI_REL,
  vellInstalledCliPath,
  vellInstallRoot,
  vellReleaseDir,
  vellReleasesRoot,
} from '../install-layout'
import { agentResourcesDirs } from '../resources'
import { readPackageVersion } from '../versions'
import {
  type BundledVellPackage,
  findBundledVellPackage,
  readBundledArchive,
} from './bundle-manifest'
import { extractTarGz } from './extract-archive'

const STAGING_PREFIX = '.staging-'
const BACKUP_PREFIX = '.backup-'
const RESIDUE_PREFIXES = [STAGING_PREFIX, BACKUP_PREFIX]

/**
 * Describes the shipped version's folder alone: with 1.4.0 shipped and only 1.3.0 on disk,
 * `installed` is false. `releaseDir` and `cliPath` are null until the script exists, while
 * `installedVersion` is read without regard to `installed`.
 */
export interface VellPackageStatus {
  bundledVersion: string | null
  installedVersion: string | null
  installRoot: string
  releaseDir: string | null
  cliPath: string | null
  installed: boolean
  error: string | null
}

interface ServiceDeps {
  resourcesDirs(): string[]
  installRoot(): string
  log?: Pick<AppLog, 'info' | 'warn'>
}

const randomSuffix = () => randomUUID().slice(0, 8)

/** Removes the matching entries of a folder. What can't be removed, such as files in use, stays. */
async function removeEntries(dir: string, matches: (name: string) => boolean): Promise<void> {
  // A folder that can't be read counts as empty, so nothing has to exist yet.
  const names = await readdir(dir).catch(() => [])
  for (const name of names.filter(matches)) {
    await rm(join(dir, name), { recursive: true, force: true }).catch(() => {})
  }
}

/** Installs the agent release that ships with the application, one folder a version. */
export class VellPackageService {
  private readonly deps: ServiceDeps
  private readonly log: Pick<AppLog, 'info' | 'warn'>
  /**
   * Outcome of the latest attempt: cleared when one starts, and shown by every `getStatus` until
   * the next.
   */
  private error: string | null = null

  constructor(deps: ServiceDeps) {
    this.deps = deps
    this.log = deps.log ?? appLog
  }

  bundled(): BundledVellPackage | null {
    return findBundledVellPackage(this.deps.resourcesDirs())
  }

  getStatus(): VellPackageStatus {
    const installRoot = this.deps.installRoot()
    const bundledVersion = this.bundled()?.version ?? null
    const cliPath = bundledVersion && vellInstalledCliPath(installRoot, bundledVersion)
    const releaseDir = bundledVersion && vellReleaseDir(installRoot, bundledVersion)
    // The script's presence is the whole test; a release folder without it is treated as not
    // installed.
    const installed = !!cliPath && existsSync(cliPath)
    return {
      bundledVersion,
      installedVersion:
        releaseDir && readPackageVersion(join(releaseDir, 'node_modules', VELL_AGENT_PACKAGE_NAME)),
      installRoot,
      releaseDir: installed ? releaseDir : null,
      cliPath: installed ? cliPath : null,
      installed,
      error: this.error,
    }
  }

  /**
   * Leaves a present release untouched, whereas `install` unpacks again even over a working one.
   */
  async ensureInstalled(): Promise<VellPackageStatus> {
    this.error = null
    const release = this.bundled()
    if (!release) return this.reportNoBundle()
    const status = this.getStatus()
    return status.installed ? status : this.install(release)
  }

  async install(release = this.bundled()): Promise<VellPackageStatus> {
    this.error = null
    if (!release) return this.reportNoBundle()
    const releases = vellReleasesRoot(this.deps.installRoot())
    const target = vellReleaseDir(this.deps.installRoot(), release.version)
    const staging = join(releases, STAGING_PREFIX + randomSuffix())
    try {
      await mkdir(releases, { recursive: true })
      // Clears what an interrupted run left behind. It has to come before our own staging folder
      // is made, whose name matches too. For the same reason two installs must not overlap: the
      // second would delete the staging folder of the first.
      await removeEntries(releases, (name) =>
        RESIDUE_PREFIXES.some((prefix) => name.startsWith(prefix)),
      )
      await extractTarGz(await readBundledArchive(release), staging)
      // Checked before the swap, so that an archive without the script can't displace a release
      // that works.
      if (!existsSync(join(staging, VELL_CLI_REL))) {
        throw new Error(`installed package has no ${VELL_AGENT_PACKAGE_NAME} cli.js`)
      }
      const backup = join(releases, BACKUP_PREFIX + randomSuffix())
      // The first step that touches the target; whatever throws above leaves it as it was.
      swapFolder(staging, target, backup)
      await rm(backup, { recursive: true, force: true })
      // Older releases go last, once the new one is in place. Folders not named like a release
      // stay, and so does an old release that can't be deleted, without failing the install.
      await removeEntries(
        releases,
        (name) => APP_RELEASE_PATTERN.test(name) && name !== release.version,
      )
      this.log.info(
        'vell',
        `Installed bundled ${VELL_AGENT_PACKAGE_NAME} ${release.version} into ${target}`,
      )
    } catch (error) {
      this.error = messageOf(error)
      this.log.warn('vell', 'Could not install the bundled Vell package', error)
    }
    // Needed after a failure; after a swap there may be nothing left, which `force` accepts.
    await rm(staging, { recursive: true, force: true }).catch(() => {})
    // Read afresh from disk, so a failed reinstall over a working release gives `installed: true`
    // together with an error.
    return this.getStatus()
  }

  /** Whether a script is a copy that we installed, of another version than the one we ship. */
  appInstalledCopyIsStale(script: string): boolean {
    const installRoot = this.deps.installRoot()
    // A script from elsewhere, such as the user's own global install, is never ours to call stale.
    if (!isPathWithin(script, installRoot)) return false
    const release = this.bundled()
    // With 1.4.0 shipped, a script in our 1.3.0 folder is stale and the one in 1.4.0 is not.
    // Without a bundle nothing is stale, as there is nothing to replace it with.
    return !!release && !pathsEqual(script, vellInstalledCliPath(installRoot, release.version))
  }

  private reportNoBundle(): VellPackageStatus {
    const places = this.deps.resourcesDirs().join(', ')
    this.error = `this build has no bundled ${VELL_AGENT_PACKAGE_NAME} (looked in: ${places})`
    this.log.warn('vell', this.error)
    return this.getStatus()
  }
}

const vellPackageService = new VellPackageService({
  resourcesDirs: agentResourcesDirs,
  installRoot: vellInstallRoot,
})

/**
 * Undefined until start-up sets it; awaiting it before then returns at once.
 */
let pendingInstall: Promise<void> | undefined

/** Called once at start-up: installs the shipped agent when there is none, or only an older copy of ours. */
export function startVellAgentInstall(): void {
  pendingInstall = installBundledIfNeeded()
}

/**
 * Catches and logs its errors, so that those who await `pendingInstall` are not failed by them.
 * They have to find out for themselves whether there is an agent.
 */
async function installBundledIfNeeded(): Promise<void> {
  try {
    const cli = await getVellCli()
    // An agent found outside our install root is kept, whatever its version.
    if (cli.found && !vellPackageService.appInstalledCopyIsStale(cli.script)) return
    const status = await vellPackageService.ensureInstalled()
    if (!status.installed) {
      appLog.warn('vell', status.error ?? 'Could not install the bundled Vell package')
      return
    }
    // The lookup above ran before the install, so its result no longer holds.
    resetVellResolution()
    const version = status.installedVersion ?? status.bundledVersion
    appLog.info('vell', `Installed bundled Vell ${version} at ${status.cliPath}`)
  } catch (error) {
    appLog.warn('vell', 'Could not install the bundled Vell package', error)
  }
}

/** Resolves when no install is under way; an agent must not start from half a release. */
export async function awaitVellAgentInstalled(): Promise<void> {
  await pendingInstall
}
