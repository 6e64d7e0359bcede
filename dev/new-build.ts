import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import {
  BUILD_RECORD,
  BUILD_USERS,
  buildFolder,
  buildNumbers,
  keepBuild,
  newestBuild,
} from '../bin/builds.js'
import { processExists } from '../main/base/processes'
import { buildApplication } from './build'
import { ROOT } from './root'
import { readSourceState } from './source-state'

/** Every build names whoever makes it. What names nobody is not ours, or has only just begun. */
function isLeft(folder: string): boolean {
  const users = join(folder, BUILD_USERS)
  return existsSync(users) && !readdirSync(users).some((pid) => processExists(Number(pid)))
}

/** All that nobody uses, save the last whole one, from which somebody may start just now. */
function removeOldBuilds(root: string): void {
  const last = newestBuild(root)
  for (const folder of buildNumbers(root).map((number) => buildFolder(root, number))) {
    if (folder === last || !isLeft(folder)) continue
    // On Windows somebody may hold a file of it; the next build tries again.
    try {
      rmSync(folder, { recursive: true, force: true })
    } catch {}
  }
}

/** Answers the folder for a new build, which is ours until we end. */
export function openBuild(root = ROOT): string {
  mkdirSync(join(root, 'dist'), { recursive: true })
  removeOldBuilds(root)
  for (let number = (buildNumbers(root)[0] ?? 0) + 1; ; number++) {
    const folder = buildFolder(root, number)
    try {
      mkdirSync(folder)
    } catch (error) {
      // Another build was quicker.
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue
      throw error
    }
    keepBuild(folder, process.pid)
    return folder
  }
}

/** Builds the application of the checkout; what runs from earlier builds goes on. */
export async function buildCheckout(): Promise<void> {
  // Tests and some shells name another one, and the page would come with all of React's own checks.
  process.env.NODE_ENV = 'production'
  const state = readSourceState()
  const folder = openBuild()
  try {
    await buildApplication(folder)
    writeFileSync(join(folder, BUILD_RECORD), state)
  } catch (error) {
    rmSync(folder, { recursive: true, force: true })
    throw error
  }
}

if (process.argv[1] && resolve(process.argv[1]) === fileURLToPath(import.meta.url)) {
  await buildCheckout()
}
