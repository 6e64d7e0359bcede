import { readFile } from 'node:fs/promises'
import { parseJson } from '../../../shared/values'

/** What several processes read and write. Nothing for a file that can't be read. */
export async function readSharedJson(path: string): Promise<unknown> {
  try {
    return parseJson(await readFile(path, 'utf8'))
  } catch {
    return undefined
  }
}

/** Each character outside A-Z, a-z, 0-9, "_" and "-" as "-". */
export const sanitizeName = (name: string): string => name.replace(/[^\w-]/g, '-')
