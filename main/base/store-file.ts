import { randomBytes } from 'node:crypto'
import { renameSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { appLog } from './app-log'
import { isMissing } from './exists'
import { nameFullDisk } from './full-disk'
import { endsWithApp } from './lifetime'
import { isLeftover, replaceFile, temporarySuffix } from './replace-file'

// Every store of the data directory writes through here: a reader, or the next
// start after a crash, finds the old file or the new one, never half of either.

const queues = new Map<string, Promise<void>>()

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
  const written = previous
    .catch(() => {})
    .then(() => write(path, content, options))
    .catch(nameFullDisk(path))
  queues.set(path, written)
  const ended = endsWithApp(basename(path), () => written.catch(() => {}))
  const forget = () => {
    ended()
    if (queues.get(path) === written) queues.delete(path)
  }
  written.then(forget, forget)
  return written
}

const sweptFolders = new Set<string>()

/** Removes what a killed process of ours has left, when a folder is first written to. */
async function sweep(folder: string): Promise<void> {
  if (sweptFolders.has(folder)) return
  sweptFolders.add(folder)
  const names = await readdir(folder).catch(() => [])
  await Promise.all(
    names.filter(isLeftover).map((name) => rm(join(folder, name), { force: true }).catch(() => {})),
  )
}

async function write(path: string, content: string | Uint8Array, { mode }: WriteOptions) {
  const folder = dirname(path)
  await mkdir(folder, { recursive: true })
  await sweep(folder)
  await replaceFile(path, content, path + temporarySuffix(), undefined, mode)
}

/**
 * Moves a file that can't be parsed out of the way, so that nothing overwrites it. Answers its new
 * name, or null when somebody else has taken it away.
 */
export function setAsideSync(path: string, now = new Date()): string | null {
  const stamp = now.toISOString().replace(/[:.]/g, '-')
  const aside = `${path}.damaged-${stamp}-${randomBytes(2).toString('hex')}`
  try {
    renameSync(path, aside)
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
  appLog.warn('store', `${basename(path)} could not be read and was kept as ${aside}`)
  return aside
}
