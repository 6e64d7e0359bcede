import { randomBytes } from 'node:crypto'
import { renameSync } from 'node:fs'
import { mkdir, open, rename, rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { appLog } from './app-log'

// Every store of the data directory writes through here: a reader, or the next
// start after a crash, finds the old file or the new one, never half of either.

const queues = new Map<string, Promise<void>>()
const temporaryName = (path: string) =>
  `${path}.${process.pid}-${randomBytes(4).toString('hex')}.tmp`

interface WriteOptions {
  /** File permission bits; secrets pass 0o600. */
  mode?: number
}

/** Replaces a file whole. Writes to one path run one after the other, in call order. */
export function writeStoreFile(
  path: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<void> {
  const previous = queues.get(path) ?? Promise.resolve()
  const write = previous.catch(() => {}).then(() => replaceFile(path, content, options))
  queues.set(path, write)
  const forget = () => {
    if (queues.get(path) === write) queues.delete(path)
  }
  write.then(forget, forget)
  return write
}

async function replaceFile(path: string, content: string | Uint8Array, { mode }: WriteOptions) {
  const temporary = temporaryName(path)
  await mkdir(dirname(path), { recursive: true })
  try {
    const file = await open(temporary, 'wx', mode)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

/** Moves a file that can't be parsed out of the way, so that nothing overwrites it. Answers its new name. */
export function setAsideSync(path: string, now = new Date()): string {
  const stamp = now.toISOString().replace(/[:.]/g, '-')
  const aside = `${path}.damaged-${stamp}-${randomBytes(2).toString('hex')}`
  renameSync(path, aside)
  appLog.warn('store', `${basename(path)} could not be read and was kept as ${aside}`)
  return aside
}
