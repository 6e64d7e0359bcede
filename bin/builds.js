import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

// Each build of a checkout gets a numbered folder of its own: a window may be open from any earlier
// one, and takes its views from there as they are needed.

/** In the folder of a whole build: the state of the sources it was built from. */
export const BUILD_RECORD = '.sources'
/** In the same place, named by their process: those who need the folder. */
export const BUILD_USERS = '.users'

export const buildFolder = (root, number) => join(root, 'dist', String(number))

/** The latest first, also those that are not whole. */
export function buildNumbers(root) {
  const folder = join(root, 'dist')
  if (!existsSync(folder)) return []
  const numbers = readdirSync(folder).map(Number).filter(Number.isInteger)
  return numbers.sort((a, b) => b - a)
}

/** The folder of the application as it was built last. */
export function newestBuild(root) {
  const folders = buildNumbers(root).map((number) => buildFolder(root, number))
  return folders.find((folder) => existsSync(join(folder, BUILD_RECORD)))
}

/** Keeps the folder of a build for as long as the process runs. */
export function keepBuild(folder, pid) {
  try {
    mkdirSync(join(folder, BUILD_USERS), { recursive: true })
    writeFileSync(join(folder, BUILD_USERS, String(pid)), '')
  } catch {
    // Whoever may not write there does not build there.
  }
}
