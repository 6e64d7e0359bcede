import { randomUUID } from 'node:crypto'
import { lstat, open, readFile, rm } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

const LOCK_TIMEOUT_MS = 10_000
const LOCK_STALE_MS = 60_000
const LOCK_POLL_MS = 50

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code

async function isStale(path: string): Promise<boolean> {
  // One that has vanished meanwhile is free.
  const stats = await lstat(path).catch(() => null)
  return stats !== null && Date.now() - stats.mtimeMs > LOCK_STALE_MS
}

/**
 * Takes away the lock of a writer that died. One at a time: whoever found it stale but is slower
 * would take the new lock of the faster.
 */
const removeStale = (path: string): Promise<void> =>
  withFileLock(`${path}.stale`, async () => {
    if (await isStale(path)) await rm(path, { force: true })
  })

/** Only one's own lock: after a long pause somebody else may hold it. */
async function release(path: string, content: string): Promise<void> {
  const current = await readFile(path, 'utf8').catch(() => null)
  if (current === content) await rm(path, { force: true }).catch(() => {})
}

/** A full disk takes the file but not its content: such a lock would stand for nobody. */
async function create(path: string, content: string): Promise<void> {
  const file = await open(path, 'wx')
  try {
    await file.writeFile(content)
  } catch (error) {
    await rm(path, { force: true })
    throw error
  } finally {
    await file.close()
  }
}

/** Waits for a lock that other processes heed as well. Answers how to release it. */
export async function acquireLock(path: string): Promise<() => Promise<void>> {
  const begun = Date.now()
  const createdAt = new Date().toISOString()
  const content = JSON.stringify({ pid: process.pid, createdAt, id: randomUUID() })
  for (;;) {
    try {
      await create(path, content)
      return () => release(path, content)
    } catch (cause) {
      if (codeOf(cause) !== 'EEXIST') throw cause
      if (await isStale(path)) {
        await removeStale(path)
        continue
      }
      if (Date.now() - begun > LOCK_TIMEOUT_MS) {
        throw new Error(`Timed out acquiring the file lock: ${path}`, { cause })
      }
    }
    await sleep(LOCK_POLL_MS)
  }
}

export async function withFileLock<Result>(
  path: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const unlock = await acquireLock(path)
  try {
    return await work()
  } finally {
    await unlock()
  }
}
