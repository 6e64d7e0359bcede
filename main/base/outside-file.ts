import { readFile, stat } from 'node:fs/promises'
import { isRecord, parseJson } from '../../shared/values'

/** More than anybody writes by hand. */
const MAX_BYTES = 4 * 1024 * 1024

/** A repository can hold anything under a well-known name, such as a link to a file without end. */
export async function readOutsideFile(path: string, maxBytes = MAX_BYTES): Promise<string> {
  const stats = await stat(path)
  if (!stats.isFile()) throw new Error(`${path} is no file`)
  if (stats.size > maxBytes) throw new Error(`${path} is larger than ${maxBytes} bytes`)
  return readFile(path, 'utf8')
}

/** Empty for a file that is missing or holds something else. */
export async function readJsonRecord(path: string): Promise<Record<string, unknown>> {
  try {
    const value = parseJson(await readOutsideFile(path))
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}
