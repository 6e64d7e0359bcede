import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { basename, dirname } from 'node:path/posix'
import { listNames, readStatus, statusEntries } from './changed-paths'
import { GIT_OPERATION_MARKERS } from './operation-in-progress'
import { REMADE_FOLDERS } from './remade-folders'
import { gitValue, hasCommit, lookingGitEnv, runGit } from './run-git'

/** These, and the folders that are made again, count as such only where git ignores them. */
const REMADE_FILES = new Set([
  ...['.DS_Store', 'Thumbs.db', '.eslintcache', '.stylelintcache', '.coverage', 'coverage.xml'],
  ...['next-env.d.ts', '.pnp.cjs', '.pnp.loader.mjs', 'install-state.gz'],
])
const REMADE_KIND = /\.(pyc|tsbuildinfo|egg-info\/)$|(^|\/)\.coverage\.[^/]+$/
const PLACEHOLDER = /(^|\/)\.git(keep|ignore)$/

/** A row of commits to pick may also wait between two of them. */
const UNDER_WAY = [...GIT_OPERATION_MARKERS.map(([marker]) => marker), 'sequencer']

const look = async (args: string[], cwd: string) =>
  (await runGit(args, cwd, lookingGitEnv())).stdout

/** The innermost folder around a path that is called like one that is made again. */
function remadeFolderOf(path: string): string | null {
  const folders = path.split('/').slice(0, -1)
  const place = folders.findLastIndex(
    (name, at) => REMADE_FOLDERS.has(name) || REMADE_FOLDERS.has(`${folders[at - 1]}/${name}`),
  )
  return place < 0 ? null : folders.slice(0, place + 1).join('/')
}

/**
 * Whether an ignored path lies in a folder that is made again. One that holds a repository is not, nor
 * is one of the project's `own`.
 */
export function isRemade(worktree: string, path: string, own?: ReadonlySet<string>): boolean {
  if (REMADE_FILES.has(basename(path)) || REMADE_KIND.test(path)) return true
  const folder = remadeFolderOf(path)
  return folder !== null && !own?.has(folder) && !existsSync(join(worktree, folder, '.git'))
}

/** All folders in which git tracks more than placeholders. */
async function findOwnFolders(worktree: string): Promise<Set<string>> {
  const own = new Set<string>()
  for (const path of await listNames(['ls-files', '-z'], worktree)) {
    if (PLACEHOLDER.test(path)) continue
    // Up to the first known one: there may be very many files, very deep.
    for (let at = dirname(path); at !== '.' && !own.has(at); at = dirname(at)) own.add(at)
  }
  return own
}

async function filesOnlyHere(worktree: string): Promise<string[]> {
  // Said in full, since the user's settings may hide files from the status.
  const hidden = ['--ignored=matching', '--ignore-submodules=none']
  const [status, own] = await Promise.all([
    readStatus(worktree, {}, ...hidden),
    findOwnFolders(worktree),
  ])
  return statusEntries(status)
    .filter(({ index, path }) => index !== '!' || !isRemade(worktree, path, own))
    .map(({ path }) => path)
}

/** Git was told not to look at some files, so their edits are in no status. */
async function unwatchedEdits(worktree: string): Promise<string[]> {
  const listed = await look(['ls-files', '-v', '--stage', '-z'], worktree)
  const files = listed.split('\0').flatMap((row) => {
    // Lower case: assumed unchanged. S: left out of the working tree, if it isn't there after all.
    const [, tag = '', blob = '', path = ''] = /^(\S) \d+ (\w+) \d\t(.*)$/s.exec(row) ?? []
    return /[a-zS]/.test(tag) && existsSync(join(worktree, path)) ? [{ blob, path }] : []
  })
  const edited: string[] = []
  for (const { blob, path } of files) {
    const now = await gitValue(['hash-object', '--', path], worktree).catch(() => null)
    if (now !== blob) edited.push(path)
  }
  return edited
}

async function commitsOnlyHere(worktree: string): Promise<string[]> {
  if (!(await hasCommit(worktree, 'HEAD'))) return []
  const kept = ['--not', '--branches', '--tags', '--remotes']
  const commits = await look(
    ['log', '--no-show-signature', '--format=%h %s', 'HEAD', ...kept],
    worktree,
  )
  return commits.split('\n').filter(Boolean)
}

async function operationsUnderWay(worktree: string): Promise<string[]> {
  const gitDir = await gitValue(['rev-parse', '--absolute-git-dir'], worktree)
  return UNDER_WAY.filter((name) => existsSync(join(gitDir, name)))
}

/**
 * All that would be gone for good with a worktree's folder: files that no commit holds, commits
 * that no branch holds, and operations under way. Empty when it may go.
 */
export async function findWorktreeLosses(worktree: string): Promise<string[]> {
  if (!existsSync(worktree)) return []
  const losses = await Promise.all([
    operationsUnderWay(worktree),
    commitsOnlyHere(worktree),
    filesOnlyHere(worktree),
    unwatchedEdits(worktree),
  ])
  return losses.flat()
}
