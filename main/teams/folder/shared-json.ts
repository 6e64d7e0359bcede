import { readFile } from 'node:fs/promises'
import { parseJson } from '../../../shared/values'
import { setAsideSync } from '../../base/store-file'

/** What several processes read and write. Nothing for a file that can't be read. */
export async function readSharedJson(path: string): Promise<unknown> {
  try {
    return parseJson(await readFile(path, 'utf8'))
  } catch {
    return undefined
  }
}

/** Keeps what nobody can read out of the way of what is written in its place. */
export async function setAsideUnless(path: string, isReadable: boolean): Promise<void> {
  if (isReadable) return
  try {
    setAsideSync(path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
}

/** Each character outside A-Z, a-z, 0-9, "_" and "-" as "-". */
export const sanitizeName = (name: string): string => name.replace(/[^\w-]/g, '-')
