import { randomUUID } from 'node:crypto'
import { link, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'

const LOCK_TIMEOUT_MS = 10_000
const LOCK_STALE_MS = 60_000
const LOCK_POLL_MS = 50

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code
const isStale = async (path: string) => Date.now() - (await stat(path)).mtimeMs > LOCK_STALE_MS

/**
 * Takes away the lock of a writer that died. Two may find it stale at once, and the slower one
 * would take the new lock of the faster: so it looks at what it has taken.
 */
async function removeStale(path: string): Promise<void> {
  const taken = `${path}.${randomUUID()}`
  try {
    await rename(path, taken)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return
    throw error
  }
  if (!(await isStale(taken))) await link(taken, path).catch(() => {})
  await rm(taken, { force: true })
}

/** Only one's own lock: after a long pause somebody else may hold it. */
async function release(path: string, content: string): Promise<void> {
  const current = await readFile(path, 'utf8').catch(() => null)
  if (current === content) await rm(path, { force: true }).catch(() => {})
}

/** Waits for a lock that other processes heed as well. Answers how to release it. */
export async function acquireLock(path: string): Promise<() => Promise<void>> {
  const begun = Date.now()
  const createdAt = new Date().toISOString()
  const content = JSON.stringify({ pid: process.pid, createdAt, id: randomUUID() })
  for (;;) {
    try {
      await writeFile(path, content, { flag: 'wx' })
      return () => release(path, content)
    } catch (cause) {
      if (codeOf(cause) !== 'EEXIST') throw cause
      // One that has vanished meanwhile is free.
      if (await isStale(path).catch(() => true)) {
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
