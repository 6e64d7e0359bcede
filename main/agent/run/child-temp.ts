import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { getGuiDataPath } from '../../base/data-dir'

// On Windows the agents get a temporary folder of our own: their subagents create
// folders there that a locked temporary tree of the user's would refuse.

const TEMP_DIR_NAME = 'tmp'

function resolveVellChildTempDir(): string {
  const own = getGuiDataPath(TEMP_DIR_NAME)
  try {
    mkdirSync(own, { recursive: true })
    return own
  } catch {
    const home = process.env.HOME || process.env.USERPROFILE || process.cwd()
    const fallback = join(home, '.vell', TEMP_DIR_NAME)
    try {
      mkdirSync(fallback, { recursive: true })
    } catch {
      // Start anyway: the agent reports an unusable folder more clearly than we could.
    }
    return fallback
  }
}

export function buildVellChildEnv(platform: string = process.platform): Record<string, string> {
  if (platform !== 'win32') return {}
  const dir = resolveVellChildTempDir()
  return { TEMP: dir, TMP: dir, TMPDIR: dir }
}

/** Empties the folder at quit; the folder itself stays. */
export function cleanupVellChildTempDir(platform: string = process.platform): void {
  if (platform !== 'win32') return
  const dir = getGuiDataPath(TEMP_DIR_NAME)
  let names: string[]
  try {
    names = readdirSync(dir)
  } catch {
    return
  }
  for (const name of names) {
    try {
      rmSync(join(dir, name), { recursive: true, force: true })
    } catch {
      // Still in use by an agent that is on its way out.
    }
  }
}
