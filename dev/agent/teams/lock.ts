import { mkdir, rm, stat, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

const STALE_MS = 60_000
const LONGEST_WAIT_MS = 10_000
const POLL_MS = 50

/** Whether its owner died while holding it; a lock that is gone is free as well. */
async function isStale(lock: string): Promise<boolean> {
  const { mtimeMs } = await stat(lock).catch(() => ({ mtimeMs: 0 }))
  return Date.now() - mtimeMs > STALE_MS
}

/** Changes a file of the team while no teammate and no application does. */
export async function withLock<Result>(
  path: string,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const lock = `${path}.lock`
  const owner = { pid: process.pid, createdAt: new Date().toISOString() }
  const end = Date.now() + LONGEST_WAIT_MS
  await mkdir(dirname(path), { recursive: true })
  for (;;) {
    try {
      await writeFile(lock, JSON.stringify(owner), { flag: 'wx' })
      break
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
      if (await isStale(lock)) await rm(lock, { force: true })
      else if (Date.now() > end) throw new Error(`${path} stays locked`, { cause: error })
      else await pause(POLL_MS)
    }
  }
  try {
    return await work()
  } finally {
    await rm(lock, { force: true })
  }
}
