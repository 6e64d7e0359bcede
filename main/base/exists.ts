import { access, stat } from 'node:fs/promises'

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
