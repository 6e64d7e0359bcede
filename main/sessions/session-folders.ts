import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { mapWithConcurrency } from '../base/map-with-concurrency'

export const SESSION_FILE_EXTENSION = '.jsonl'
/** Thousands at once would hold up everything else when they are answered. */
const STAT_CONCURRENCY = 16

export interface SessionFile {
  path: string
  modifiedAt: number
}

/** Tags, archive marks and statistics go by this id; the one in the file's header is another. */
export const sessionIdOf = (path: string): string => basename(path, SESSION_FILE_EXTENSION)

const list = (folder: string): Promise<Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch(() => [])

export async function projectFolders(root: string): Promise<string[]> {
  return (await list(root)).filter((entry) => entry.isDirectory()).map(({ name }) => name)
}

export async function sessionFilePaths(projectDir: string): Promise<string[]> {
  return (await list(projectDir))
    .filter((entry) => entry.isFile() && entry.name.endsWith(SESSION_FILE_EXTENSION))
    .map(({ name }) => join(projectDir, name))
}

/** At any depth, in listing order. */
export async function allSessionFilePaths(folder: string): Promise<string[]> {
  const paths: string[] = []
  for (const entry of await list(folder)) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) paths.push(...(await allSessionFilePaths(path)))
    else if (entry.isFile() && entry.name.endsWith(SESSION_FILE_EXTENSION)) paths.push(path)
  }
  return paths
}

export async function projectSessionFiles(projectDir: string): Promise<SessionFile[]> {
  const paths = await sessionFilePaths(projectDir)
  const files = await mapWithConcurrency(paths, STAT_CONCURRENCY, (path) =>
    stat(path).then(
      ({ mtimeMs }): SessionFile => ({ path, modifiedAt: mtimeMs }),
      () => null,
    ),
  )
  return files.filter((file) => file !== null)
}
