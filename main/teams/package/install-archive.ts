/*
 * Unpacks a package archive into a staging folder, checks that the entry file is there, and only
 * then swaps it with the installed folder. Staging and backup folders have random names with a
 * common prefix, by which a later install finds and removes what an interrupted one left behind.
 */
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { extractTarGz } from '../../agent/install/extract-archive'
import { appLog } from '../../base/app-log'
import { swapFolder } from '../../base/swap-folder'
import {
  managedNpmRoot,
  TEAM_PACKAGE_NAME,
  TEAMS_EXTENSION_ENTRY,
  teamsExtensionPackageDir,
} from './package-files'

const STAGING_PREFIX = '.vell-corvane-team-'
const BACKUP_PREFIX = `${STAGING_PREFIX}backup-`
/** Nothing takes this long: whoever made the folder was killed. */
const ABANDONED_MS = 60 * 60 * 1000

/** Without this file npm would look for a project further up. */
async function ensureNpmProject(npmRoot: string): Promise<void> {
  const project = { name: 'vell-extensions', private: true }
  const path = join(npmRoot, 'package.json')
  // The wx flag makes the write fail with EEXIST when package.json exists, so a file that is there
  // keeps its content.
  await writeFile(path, `${JSON.stringify(project, null, 2)}\n`, { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
}

async function removeAbandoned(npmRoot: string): Promise<void> {
  for (const name of await readdir(npmRoot)) {
    const path = join(npmRoot, name)
    if (!name.startsWith(STAGING_PREFIX)) continue
    // A folder that vanished since the listing counts as changed just now, so it is passed over.
    const { ctimeMs } = await stat(path).catch(() => ({ ctimeMs: Date.now() }))
    // A folder changed 59 minutes ago stays, since an install may still be using it; after 61
    // minutes it goes.
    if (Date.now() - ctimeMs > ABANDONED_MS) {
      await rm(path, { recursive: true, force: true }).catch(() => {})
    }
  }
}

/** Replaces the installed package whole; whatever fails, the old one stays. */
export async function installArchive(
  archive: Uint8Array,
  version: string,
  agentDir: string,
): Promise<void> {
  const npmRoot = managedNpmRoot(agentDir)
  const target = teamsExtensionPackageDir(agentDir)
  const staging = join(npmRoot, STAGING_PREFIX + randomUUID())
  const backup = join(npmRoot, BACKUP_PREFIX + randomUUID())
  try {
    await mkdir(npmRoot, { recursive: true })
    await ensureNpmProject(npmRoot)
    await extractTarGz(archive, staging)
    // This comes before the swap, so an archive without the entry throws while the installed
    // package is untouched.
    if (!existsSync(join(staging, TEAMS_EXTENSION_ENTRY))) {
      throw new Error('installed package has no extensions/teams/index.ts')
    }
    await mkdir(dirname(target), { recursive: true })
    swapFolder(staging, target, backup)
    appLog.info('teams', `Installed ${TEAM_PACKAGE_NAME} ${version} into ${target}`)
  } finally {
    await rm(staging, { recursive: true, force: true }).catch(() => {})
  }
  // Reached only after a swap that did not throw; until then the backup may be the one copy of the
  // old package.
  await rm(backup, { recursive: true, force: true }).catch((error) =>
    appLog.warn('teams', 'Could not remove the previous package backup', error),
  )
  await removeAbandoned(npmRoot)
}
