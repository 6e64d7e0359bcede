import { randomBytes } from 'node:crypto'
import { realpathSync, renameSync, statSync } from 'node:fs'
import { lstat, mkdir, readdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { appLog } from './app-log'
import { isMissing } from './exists'
import { nameFullDisk } from './full-disk'
import { endsWithApp } from './lifetime'
import { linkedFile } from './linked-file'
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

/** What tells that a folder takes no new file. */
const CLOSED = ['EACCES', 'EPERM', 'EROFS', 'EBUSY', 'ENOENT', 'ENOTDIR']

async function write(path: string, content: string | Uint8Array, options: WriteOptions) {
  const replace = async (file: string) => {
    await sweep(dirname(file))
    // What only its owner may read stays so.
    const before = await lstat(file).catch(() => null)
    const mode = options.mode ?? (before?.isFile() ? before.mode : undefined)
    await replaceFile(file, content, file + temporarySuffix(), undefined, mode)
  }
  const file = await linkedFile(path)
  try {
    if (file !== path) return await replace(file)
  } catch (error) {
    if (!CLOSED.includes((error as NodeJS.ErrnoException).code ?? '')) throw error
  }
  await mkdir(dirname(path), { recursive: true })
  await replace(path)
}

/** What to move, at best the file behind a link. A link that leads to no file is moved itself. */
function damagedFiles(path: string): string[] {
  try {
    return statSync(path).isFile() ? [realpathSync(path), path] : [path]
  } catch (error) {
    return isMissing(error) ? [] : [path]
  }
}

/**
 * Moves a file that can't be parsed out of the way, so that nothing overwrites it. Answers its new
 * name, or null when somebody else has taken it away.
 */
export function setAsideSync(path: string, now = new Date()): string | null {
  const stamp = now.toISOString().replace(/[:.]/g, '-')
  const ending = `.damaged-${stamp}-${randomBytes(2).toString('hex')}`
  let failure: unknown
  for (const file of damagedFiles(path)) {
    try {
      renameSync(file, file + ending)
      appLog.warn('store', `${basename(path)} could not be read and was kept as ${file + ending}`)
      return file + ending
    } catch (error) {
      failure = error
    }
  }
  if (failure && !isMissing(failure)) throw failure
  return null
}
