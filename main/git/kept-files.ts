import { copyFile, link, mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { appLog } from '../base/app-log'
import { isFolder, isMissing } from '../base/exists'
import { mapWithConcurrency } from '../base/map-with-concurrency'

const FILES_AT_ONCE = 16

/** A second name costs no room, so that this works on a full disk too. */
async function keep(path: string, kept: string): Promise<boolean> {
  try {
    await link(path, kept)
  } catch (error) {
    // A folder may stand where the work is to write a file.
    if (isMissing(error) || (await isFolder(path))) return false
    await copyFile(path, kept)
  }
  return true
}

async function putBack(path: string, kept: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  await rename(kept, path)
}

/**
 * For work that replaces files, never writing into them: when it fails half way, all of them are as
 * they were. `place` is a folder on the same disk, where they stay should even that be impossible.
 */
export async function withKeptFiles(
  place: string,
  paths: readonly string[],
  work: () => Promise<void>,
): Promise<void> {
  const folder = await mkdtemp(join(place, 'vell-desktop-kept-'))
  const forget = () => rm(folder, { recursive: true, force: true, maxRetries: 3 })
  const forEach = <Result>(act: (path: string, kept: string, index: number) => Promise<Result>) =>
    mapWithConcurrency(paths, FILES_AT_ONCE, (path, index) =>
      act(path, join(folder, String(index)), index),
    )

  const existed = await forEach(keep).catch(async (error) => {
    await forget()
    throw error
  })
  try {
    await work()
  } catch (error) {
    try {
      // First what is new, which may stand in the place of a folder.
      await forEach(async (path, _, index) => {
        if (!existed[index] && !(await isFolder(path))) await rm(path, { force: true })
      })
      await forEach(async (path, kept, index) => {
        if (existed[index]) await putBack(path, kept)
      })
    } catch (cause) {
      appLog.error('git', `Files could not be put back and were kept in ${folder}`, cause)
      throw cause
    }
    await forget()
    throw error
  }
  await forget()
}
