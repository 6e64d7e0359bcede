import type { Stats } from 'node:fs'
import { access, constants, open, readFile, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isMissing } from './exists'
import { nameFullDisk } from './full-disk'
import { replaceFile, temporarySuffix } from './replace-file'

/** The folder, or the owner, allows no second file beside the first. */
const NEEDS_PLACE = ['EACCES', 'EPERM', 'EROFS', 'EBUSY', 'EXDEV', 'ENAMETOOLONG']

/** Overwrites a file where it lies, and puts back what was there when that fails. */
async function writeInPlace(path: string, content: Uint8Array): Promise<void> {
  const before = await readFile(path)
  const file = await open(path, 'r+')
  const put = async (bytes: Uint8Array) => {
    for (let done = 0; done < bytes.length; ) {
      done += (await file.write(bytes, done, bytes.length - done, done)).bytesWritten
    }
    await file.truncate(bytes.length)
    await file.sync()
  }
  try {
    await put(content).catch(async (error) => {
      await put(before)
      throw error
    })
  } finally {
    await file.close()
  }
}

async function writeNew(path: string, content: Uint8Array): Promise<void> {
  try {
    await writeFile(path, content, { flag: 'wx', flush: true })
  } catch (error) {
    // Half a file is worth nothing to anybody.
    const { code = '' } = error as NodeJS.ErrnoException
    if (['ENOSPC', 'EDQUOT', 'EIO', 'EFBIG'].includes(code)) await rm(path, { force: true })
    throw error
  }
}

async function replace(path: string, content: Uint8Array, { mode, uid, gid }: Stats) {
  const temporary = join(dirname(path), `.saving${temporarySuffix()}`)
  await replaceFile(path, content, temporary, async (file) => {
    const own = await file.stat()
    if (own.uid !== uid || own.gid !== gid) await file.chown(uid, gid)
    await file.chmod(mode & 0o7777)
  })
}

/**
 * Writes a file of the user's: a full disk or a crash leaves the old one. Its mode, its owner
 * and all links to it stay.
 */
export const writeUserFile = (path: string, text: string): Promise<void> =>
  write(path, text).catch(nameFullDisk(path))

async function write(path: string, text: string): Promise<void> {
  const content = Buffer.from(text)
  const stats = await stat(path).catch((error) => {
    if (isMissing(error)) return null
    throw error
  })
  if (!stats) return writeNew(path, content)
  if (!stats.isFile()) return writeFile(path, content)
  // A folder that may be written to would let a file be replaced that may not.
  await access(path, constants.W_OK)
  const target = await realpath(path)
  if (stats.nlink > 1) return writeInPlace(target, content)
  try {
    await replace(target, content, stats)
  } catch (error) {
    if (!NEEDS_PLACE.includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    await writeInPlace(target, content)
  }
}
