import { mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { parseJson } from '../../../shared/values'
import { setAsideSync, writeStoreFile } from '../../base/store-file'
import { withFileLock } from './file-lock'

/** What several processes read and write. Nothing for a file that can't be read. */
export async function readSharedJson(path: string): Promise<unknown> {
  try {
    return parseJson(await readFile(path, 'utf8'))
  } catch {
    return undefined
  }
}

export async function readSharedList(path: string): Promise<unknown[]> {
  const read = await readSharedJson(path)
  return Array.isArray(read) ? read : []
}

/**
 * Changes a file under the lock that its other writers heed too; null leaves it. What can't be
 * understood is kept beside it.
 */
export async function updateSharedJson<Content>(
  path: string,
  parse: (read: unknown) => Content | null,
  update: (current: Content | null) => Content | null,
): Promise<Content | null> {
  await mkdir(dirname(path), { recursive: true })
  return withFileLock(`${path}.lock`, async () => {
    const current = parse(await readSharedJson(path))
    const next = update(current)
    if (!next) return current
    if (!current) setAsideSync(path)
    await writeStoreFile(path, `${JSON.stringify(next, null, 2)}\n`)
    return next
  })
}

export const updateSharedList = (
  path: string,
  update: (entries: unknown[]) => unknown[],
): Promise<unknown> =>
  updateSharedJson<unknown[]>(
    path,
    (read) => (Array.isArray(read) ? read : null),
    (entries) => update(entries ?? []),
  )
