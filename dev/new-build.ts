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

function isUsed(folder: string): boolean {
  const users = join(folder, BUILD_USERS)
  return existsSync(users) && readdirSync(users).some((pid) => processExists(Number(pid)))
}

/** All but the last whole build, from which somebody may start just now, and those in use. */
function removeOldBuilds(root: string): void {
  const dist = join(root, 'dist')
  const last = newestBuild(root)
  for (const name of readdirSync(dist)) {
    const folder = join(dist, name)
    if (folder === last || isUsed(folder)) continue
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
