import { access, constants, readlink, stat } from 'node:fs/promises'
import { dirname, isAbsolute, sep } from 'node:path'
import { isMissing } from './exists'

const MAX_LINKS = 40

/** Where a path leads in the end, be it to a file still to be written. Null for links in a circle. */
async function endOfLinks(path: string): Promise<string | null> {
  let file = path
  for (let links = 0; links <= MAX_LINKS; links++) {
    const link = await readlink(file).catch(() => null)
    if (link === null) return file
    // As it stands: the system follows a folder's link before it takes a "..".
    file = isAbsolute(link) ? link : `${dirname(file)}${sep}${link}`
  }
  return null
}

/**
 * The file to change for a path that may be a link, as people keep settings among their dotfiles.
 * The link itself where it leads to no file, as to /dev/null, or to one that may not be written.
 */
export async function linkedFile(path: string): Promise<string> {
  const file = await endOfLinks(path)
  if (file === null || file === path) return path
  try {
    await access(file, constants.W_OK)
    return (await stat(file)).isFile() ? file : path
  } catch (error) {
    return isMissing(error) ? file : path
  }
}
