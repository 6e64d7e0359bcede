import { existsSync } from 'node:fs'
import { readdir, unlink } from 'node:fs/promises'
import { join } from 'node:path'
import { listNames } from './changed-paths'
import { isRemade } from './worktree-losses'

/** As paths from the worktree. Where they lead is not looked at. */
async function linksIn(worktree: string, folder = ''): Promise<string[]> {
  const links: string[] = []
  for (const entry of await readdir(join(worktree, folder), { withFileTypes: true })) {
    const path = folder + entry.name
    if (entry.isSymbolicLink()) links.push(path)
    else if (entry.isDirectory()) links.push(...(await linksIn(worktree, `${path}/`)))
  }
  return links
}

/**
 * Takes the links out of a worktree that is about to be removed, save those that git has made. On
 * Windows, older releases of git take a junction, such as `npm link` makes, for a folder, and delete
 * what it leads to.
 */
export async function removeLinks(worktree: string): Promise<void> {
  if (process.platform !== 'win32' || !existsSync(worktree)) return
  const links = await linksIn(worktree)
  if (links.length === 0) return
  const known = new Set(await listNames(['ls-files', '-z'], worktree))
  const own = links.filter((path) => !known.has(path))
  const other = own.find((path) => !isRemade(worktree, path) && !isRemade(worktree, `${path}/`))
  if (other !== undefined) throw new Error(`${join(worktree, other)} is a link`)
  for (const path of own) await unlink(join(worktree, path))
}
