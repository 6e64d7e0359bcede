import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { listNames, readStatus, statusEntries } from './changed-paths'
import { GIT_OPERATION_MARKERS } from './operation-in-progress'
import { REMADE_FOLDERS } from './remade-folders'
import { gitValue, hasCommit, lookingGitEnv, runGit } from './run-git'

/** These, and the folders that are made again, count as such only where git ignores them. */
const REMADE_FILE = /(^|\/)(\.DS_Store|Thumbs\.db|\.eslintcache|[^/]+\.(pyc|tsbuildinfo))$/
const PLACEHOLDER = /(^|\/)\.git(keep|ignore)$/

/** A row of commits to pick may also wait between two of them. */
const UNDER_WAY = [...GIT_OPERATION_MARKERS.map(([marker]) => marker), 'sequencer']

const look = async (args: string[], cwd: string) =>
  (await runGit(args, cwd, lookingGitEnv())).stdout

/** The folders that a path lies in, as far as they are called like one that is made again. */
const remadeFoldersOf = (path: string): string[] =>
  path
    .split('/')
    .slice(0, -1)
    .flatMap((name, at, folders) =>
      REMADE_FOLDERS.has(name) ? folders.slice(0, at + 1).join('/') : [],
    )

/**
 * Whether an ignored path lies in a folder that is made again. One that holds a repository is not, nor
 * is one of the project's `own`.
 */
export function isRemade(worktree: string, path: string, own?: ReadonlySet<string>): boolean {
  const isMadeAgain = (folder: string) =>
    !own?.has(folder) && !existsSync(join(worktree, folder, '.git'))
  return REMADE_FILE.test(path) || remadeFoldersOf(path).some(isMadeAgain)
}

/** Of the folders around ignored paths, those in which git tracks more than placeholders. */
async function findOwnFolders(worktree: string, ignored: readonly string[]): Promise<Set<string>> {
  // Git names a folder as a whole only where it tracks nothing in it.
  const inQuestion = ignored.flatMap((path) =>
    remadeFoldersOf(path).filter((folder) => path !== `${folder}/`),
  )
  const names = [...new Set(inQuestion.map((folder) => basename(folder)))]
  if (names.length === 0) return new Set()
  const patterns = names.map((name) => `:(glob)**/${name}/**`)
  const tracked = await listNames(['ls-files', '-z', '--', ...patterns], worktree)
  return new Set(tracked.filter((path) => !PLACEHOLDER.test(path)).flatMap(remadeFoldersOf))
}

async function filesOnlyHere(worktree: string): Promise<string[]> {
  // Said in full, since the user's settings may hide files from the status.
  const hidden = ['--ignored=matching', '--ignore-submodules=none']
  const entries = statusEntries(await readStatus(worktree, {}, ...hidden))
  const ignored = entries.filter(({ index }) => index === '!').map(({ path }) => path)
  const own = await findOwnFolders(worktree, ignored)
  return entries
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
