/*
 * Installs and upgrades the teams package and publishes its status. Both operations pass through
 * run, which admits one at a time; new archives go through swapIn, which waits its turn among all
 * package changes, and pinSettings then names the package in the agent's settings. The installed
 * version is read from disk whenever it is needed, while the running phase, the last error and the
 * newest known release are kept in memory.
 */
import type { TeamPackageActionResult, TeamPackageStatus } from '../../../shared/types/teams'
import { messageOf } from '../../../shared/values'
import { getVellAgentDir } from '../../agent/agent-home'
import { type Bundle, readBundledArchive } from '../../agent/install/bundle-manifest'
import { isNewerVersion, readPackageVersion } from '../../agent/versions'
import { appLog } from '../../base/app-log'
import { endsWithApp } from '../../base/lifetime'
import { changePackages } from '../../extensions/package-changes'
import { installArchive } from './install-archive'
import {
  findBundledTeamPackage,
  isPracticeVersion,
  resolveTeamsExtensionPath,
  TEAM_PACKAGE_NAME,
  teamsExtensionPackageDir,
} from './package-files'
import { pinTeamPackage } from './package-pin'
import {
  downloadTarball,
  fetchLatestRelease,
  PUBLISHER,
  type Publisher,
  repositoryPathOf,
  type TeamPackageRelease,
} from './releases'

const WATCH_FIRST_DELAY_MS = 3000
const WATCH_INTERVAL_MS = 60 * 60 * 1000

interface Options {
  resourcesDirs(): string[]
  /** Told at every change. */
  publish(status: TeamPackageStatus): void
  publisher?: Publisher
}

/** Keeps the package that runs in every teammate installed. What is installed, the disk tells. */
export class TeamPackageService {
  private readonly publisher: Publisher
  /**
   * Serves as the lock that run tests and as the phase that the status shows.
   */
  private phase: 'installing' | 'upgrading' | null = null
  /**
   * Cleared when an operation starts and kept after a failure, so later statuses still show it.
   */
  private error: string | null = null
  /**
   * Kept between calls, so install and upgrade can use the release of an earlier check without
   * asking again.
   */
  private latest: TeamPackageRelease | null = null
  private checkedAt: string | null = null

  constructor(private readonly options: Options) {
    this.publisher = options.publisher ?? PUBLISHER
  }

  getStatus(): TeamPackageStatus {
    const { installedVersion, latest } = this
    const extensionPath = resolveTeamsExtensionPath()
    // Both are needed: an entry set by the environment has a path but perhaps no installed
    // package, and a package folder may lack its entry.
    const isInstalled = installedVersion !== null && extensionPath !== null
    // A running operation decides the phase first, then a working package even if an error is set,
    // then the error.
    return {
      phase: this.phase ?? (isInstalled ? 'installed' : this.error ? 'error' : 'missing'),
      installedVersion,
      bundledVersion: this.bundled()?.version ?? null,
      latestVersion: latest?.version ?? null,
      updateAvailable:
        !!latest && !!installedVersion && isNewerVersion(latest.version, installedVersion),
      extensionPath,
      installPath: teamsExtensionPackageDir(getVellAgentDir()),
      repositoryUrl: this.publisher.repository,
      releaseUrl: latest?.url ?? null,
      checkedAt: this.checkedAt,
      error: this.error,
    }
  }

  /** Makes the package usable without the network. */
  async initialize(): Promise<TeamPackageStatus> {
    const bundled = this.bundled()
    const isUsable = this.isUsable(bundled)
    // install pins the settings and records its own failure, so its status is final.
    if (!isUsable && bundled) return (await this.install()).status
    // The package itself works at this point, so trouble with the settings becomes an error in the
    // status and is not thrown.
    try {
      if (isUsable) await this.pinSettings()
      else this.error = `no bundled vell-agent-teams package found (${this.places()})`
    } catch (error) {
      this.error = `could not update Vell settings: ${messageOf(error)}`
    }
    if (this.error) appLog.warn('teams', this.error)
    return this.publish()
  }

  /** From the copy that ships with the application, else from the registry. */
  install(): Promise<TeamPackageActionResult> {
    return this.run('installing', async () => {
      const bundled = this.bundled()
      // A usable package is left alone, but the settings are still pinned below, so install also
      // restores a lost entry.
      if (!this.isUsable(bundled)) {
        if (!bundled) {
          const missing = `this build has no bundled vell-agent-teams package (${this.places()})`
          appLog.warn('teams', `${missing}; trying the registry`)
        }
        // The registry is a substitute for an absent bundle only; a bundle that fails ends the
        // operation.
        await (bundled ? this.installBundle(bundled) : this.installFromRegistry(this.latest))
      }
      await this.pinSettings()
    })
  }

  async checkForUpdate(): Promise<TeamPackageStatus> {
    const release = await fetchLatestRelease(this.publisher)
    // An unanswered check keeps the earlier release and time, and publishes nothing.
    if (!release) return this.getStatus()
    this.latest = release
    this.checkedAt = new Date().toISOString()
    return this.publish()
  }

  upgrade(): Promise<TeamPackageActionResult> {
    return this.run('upgrading', async () => {
      // With no entry to load there is nothing to upgrade, so this installs instead, from the
      // bundle first.
      if (!resolveTeamsExtensionPath()) {
        const bundled = this.bundled()
        await (bundled ? this.installBundle(bundled) : this.installFromRegistry(null))
        return this.pinSettings()
      }
      const release = this.latest ?? (await fetchLatestRelease(this.publisher))
      if (!release) throw new Error('could not reach the vell-agent-teams repository')
      // Set before the download, so that a failed upgrade still shows which version is available.
      this.latest = release
      const { installedVersion } = this
      // The version can be null here when the entry comes from the environment; the release is
      // then installed.
      if (!installedVersion || isNewerVersion(release.version, installedVersion)) {
        await this.swapIn(await downloadTarball(this.publisher, release.version), release.version)
        await this.pinSettings()
        appLog.info('teams', `Upgraded ${TEAM_PACKAGE_NAME} to ${release.version}`)
      }
      this.checkedAt = new Date().toISOString()
    })
  }

  /** Looks for releases from time to time, and for a package that somebody removed. */
  startWatching(): void {
    const look = async () => {
      const { installedVersion } = await this.checkForUpdate()
      if (!installedVersion) await this.install()
    }
    // unref keeps the timers from holding the process open.
    const first = setTimeout(look, WATCH_FIRST_DELAY_MS).unref()
    const later = setInterval(look, WATCH_INTERVAL_MS).unref()
    endsWithApp('watch on the teams package', () => {
      clearTimeout(first)
      clearInterval(later)
    })
  }

  private get installedVersion(): string | null {
    return readPackageVersion(teamsExtensionPackageDir(getVellAgentDir()))
  }

  private bundled(): Bundle | null {
    return findBundledTeamPackage(this.options.resourcesDirs())
  }

  /** A practice package is good only for the checkout that it came with. */
  private isUsable(bundled: Bundle | null): boolean {
    const { installedVersion } = this
    // An installed practice.a beside a bundled practice.b is stale. 1.2.0 beside a bundled 1.3.0
    // is not, nor is a practice package without any bundle.
    const isStale =
      isPracticeVersion(installedVersion) && !!bundled && bundled.version !== installedVersion
    return resolveTeamsExtensionPath() !== null && !isStale
  }

  private places(): string {
    return `looked in: ${this.options.resourcesDirs().join(', ')}`
  }

  private publish(): TeamPackageStatus {
    const status = this.getStatus()
    this.options.publish(status)
    return status
  }

  /** One at a time; whoever comes meanwhile is told so. */
  private async run(
    phase: 'installing' | 'upgrading',
    work: () => Promise<void>,
  ): Promise<TeamPackageActionResult> {
    // Nothing is awaited between this test and setting the phase, so two calls can't both get
    // through.
    if (this.phase) {
      const detail = 'another vell-agent-teams package operation is already running'
      return { ok: false, detail, status: this.getStatus() }
    }
    this.phase = phase
    this.error = null
    this.publish()
    try {
      await work()
      // Cleared before publishing, or the last status would still show the operation as running.
      this.phase = null
      return { ok: true, status: this.publish() }
    } catch (error) {
      // Failures of the work become a result, so callers look at ok and need no catch for them.
      const detail = messageOf(error)
      this.error = detail
      this.phase = null
      appLog.warn('teams', phase === 'installing' ? 'Install failed' : 'Upgrade failed', error)
      return { ok: false, detail, status: this.publish() }
    }
  }

  private async installBundle(bundled: Bundle): Promise<void> {
    await this.swapIn(await readBundledArchive(bundled), bundled.version)
    appLog.info('teams', `Installed bundled ${TEAM_PACKAGE_NAME} ${bundled.version}`)
  }

  private async installFromRegistry(known: TeamPackageRelease | null): Promise<void> {
    const release = known ?? (await fetchLatestRelease(this.publisher))
    if (!release) throw new Error('could not reach the vell-agent-teams repository or registry')
    await this.swapIn(await downloadTarball(this.publisher, release.version), release.version)
    // Remembered only after the swap succeeded, unlike in upgrade.
    this.latest = release
    this.checkedAt = new Date().toISOString()
    appLog.info('teams', `Installed ${TEAM_PACKAGE_NAME} ${release.version} from the registry`)
  }

  private swapIn(archive: Buffer, version: string): Promise<void> {
    return changePackages(async () => {
      const work = installArchive(archive, version, getVellAgentDir())
      // Ties the running install to the end of the application. The catch keeps a failed install
      // from rejecting there, while the await below still passes the error to the caller.
      const ended = endsWithApp('install of the teams package', () => work.catch(() => {}))
      await work.finally(ended)
    })
  }

  /** Only what is there: the agent would fetch a missing package by its name, from anyone. */
  private async pinSettings(): Promise<void> {
    const { installedVersion } = this
    // A practice version is never written into the settings, since only practice agents can use
    // it.
    if (!installedVersion || isPracticeVersion(installedVersion)) return
    // Queued as a change of its own, after the one in swapIn has finished.
    await changePackages(() => pinTeamPackage(getVellAgentDir(), repositoryPathOf(this.publisher)))
  }
}
