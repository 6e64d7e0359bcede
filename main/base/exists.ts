import { access, lstat, readFile, stat } from 'node:fs/promises'

/** Like `existsSync`, for paths on disks that may keep us waiting. */
export const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  )

export const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (stats) => stats.isDirectory(),
    () => false,
  )

export const isLink = (path: string): Promise<boolean> =>
  lstat(path).then(
    (stats) => stats.isSymbolicLink(),
    () => false,
  )

/** Tells "there is none" from whatever else keeps a file from being read. */
export const isMissing = (error: unknown): boolean =>
  // The second where a file stands in place of one of its folders.
  ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')

export const readIfThere = (path: string): Promise<string | null> =>
  readFile(path, 'utf8').catch((error) => {
    if (isMissing(error)) return null
    throw error
  })
