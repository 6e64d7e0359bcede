import { readlinkSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path'

const MAX_LINKS = 40

export function linkAt(path: string): string | undefined {
  try {
    return readlinkSync(path)
  } catch {
    return undefined
  }
}

/** The file that a path leads to in the end, be it only the one that writing there would create. */
export function realTarget(
  path: string,
  realPath: (path: string) => string = realpathSync,
  linksLeft = MAX_LINKS,
): string {
  try {
    return realPath(path)
  } catch {
    const parent = dirname(path)
    if (parent === path) return path
    const place = join(realTarget(parent, realPath, linksLeft), basename(path))
    const link = linksLeft > 0 ? linkAt(place) : undefined
    if (link === undefined) return place
    return realTarget(resolve(dirname(place), link), realPath, linksLeft - 1)
  }
}

/** The same for a path with `..` in it, which the system reads only after the links before it. */
export const followedTarget = (path: string) => realTarget(path, realpathSync.native)

export const slashes = (path: string) =>
  process.platform === 'win32' ? path.replaceAll('\\', '/') : path

/** Windows opens `.env` also as `.env::$DATA`, and so for folders. The colon of a drive stays. */
export const withoutStreams = (path: string) =>
  process.platform === 'win32'
    ? path.replace(/(?<!^(?:[\\/]{2}[?.][\\/])?[a-z]):[^\\/]*/gi, '')
    : path

/** The same file under the one name that the system gives it: Windows knows `.git` as `GIT~1` too. */
export const systemTarget = (path: string): string =>
  process.platform === 'win32'
    ? realTarget(withoutStreams(path), realpathSync.native)
    : realTarget(path)

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** Whether a way from one folder to a path leaves the folder. */
export const leadsOut = (way: string) => way.split(sep)[0] === '..' || isAbsolute(way)
