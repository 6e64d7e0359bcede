import { lstat, realpath } from 'node:fs/promises'
import { isAbsolute, resolve } from 'node:path'
import { gitDiffArgs } from '../../shared/git/diff'
import { t } from '../../shared/i18n'
import { isPathWithin } from '../base/confinement'
import { bytesOfName, listNames, pathOnDisk } from './changed-paths'
import { gitValue } from './run-git'

export interface CommitSelection {
  /** The checkout's top folder; the paths below start there. */
  worktreeRoot: string
  paths: string[]
  /** Those among them that git doesn't know yet. */
  newFiles: string[]
}

/** A folder of new files is listed by its files, save one that is a repository itself. */
export const isFolder = (path: string): boolean => path.endsWith('/')

export const physicalWorktreeRoot = async (cwd: string): Promise<string> =>
  realpath(await gitValue(['rev-parse', '--show-toplevel'], cwd))

const isWithin = (folder: string, worktreeRoot: string, path: string) =>
  isPathWithin(resolve(worktreeRoot, bytesOfName(path).toString()), folder)

/** A commit takes a staged submodule also where git was told not to show its changes. */
const STAGED = ['--cached', '--no-renames', '--ignore-submodules=none', '--name-only', '-z']

/** Of the whole repository, as paths from the checkout's top. */
export const stagedPaths = (cwd: string): Promise<string[]> =>
  listNames(gitDiffArgs(...STAGED), cwd)

/** What a commit of the whole workspace takes: what the user has staged, if anything. */
export async function hasStagedChanges(cwd: string): Promise<boolean> {
  const [staged, worktreeRoot, folder] = await Promise.all([
    stagedPaths(cwd),
    physicalWorktreeRoot(cwd),
    realpath(cwd),
  ])
  if (staged.some((path) => !isWithin(folder, worktreeRoot, path))) {
    throw new Error(t('errors.git.stagedOutsideWorkspace'))
  }
  return staged.length > 0
}

const STAGED_RENAMES = ['--cached', '--find-renames', '--diff-filter=R', '--name-status', '-z']

/** The unstaged changes show a moved file by its new name alone, and a commit needs both. */
async function oldNamesOf(cwd: string, paths: readonly string[]): Promise<string[]> {
  const isWanted = new Set(paths)
  // Three fields each: the kind of change, the old name and the new one.
  const fields = await listNames(gitDiffArgs(...STAGED_RENAMES), cwd)
  return fields.filter((_, index) => index % 3 === 1 && isWanted.has(fields[index + 1]!))
}

async function resolveSelectedPaths(cwd: string, wanted: readonly string[]) {
  if (wanted.length === 0) throw new Error(t('errors.git.commitSelectionEmpty'))
  const [worktreeRoot, folder, oldNames] = await Promise.all([
    physicalWorktreeRoot(cwd),
    realpath(cwd),
    oldNamesOf(cwd, wanted),
  ])
  const selected = [...wanted, ...oldNames]
  const leadsOut = (path: string) =>
    !path || isAbsolute(path) || !isWithin(folder, worktreeRoot, path)
  if (selected.some(leadsOut)) throw new Error(t('errors.git.commitSelectionOutsideWorkspace'))
  return { worktreeRoot, selected: [...new Set(selected)] }
}

const isOnDisk = (worktreeRoot: string, path: string) =>
  lstat(pathOnDisk(worktreeRoot, path)).then(
    () => true,
    () => false,
  )

/**
 * The selected files that a commit can take: those that git knows, also where they were deleted,
 * and the chosen new ones. Git lists everything, since so many names may not fit its command line.
 */
export async function resolveCommittablePaths(
  cwd: string,
  wanted: readonly string[],
  chosenNewFiles: readonly string[] = [],
): Promise<CommitSelection> {
  const { worktreeRoot, selected } = await resolveSelectedPaths(cwd, wanted)
  const list = async (...args: string[]) =>
    new Set(await listNames(['ls-files', '-z', ...args], worktreeRoot))
  const [known, addable] = await Promise.all([
    list('--cached'),
    chosenNewFiles.length > 0 ? list('--others', '--exclude-standard') : new Set<string>(),
  ])
  const isSelected = new Set(selected)
  // Of a repository within, git would record no file, only a commit that nobody else has.
  const isAddable = (path: string) => isSelected.has(path) && addable.has(path) && !isFolder(path)
  const refused = chosenNewFiles.find((path) => !isAddable(path))
  if (refused !== undefined) {
    throw new Error(t('errors.git.newFileNotCommittable', { path: refused }))
  }
  const isChosen = new Set(chosenNewFiles)
  const paths: string[] = []
  for (const path of selected) {
    const isUntracked = !known.has(path) && (await isOnDisk(worktreeRoot, path))
    if (isChosen.has(path) || !isUntracked) paths.push(path)
  }
  return { worktreeRoot, paths, newFiles: selected.filter((path) => isChosen.has(path)) }
}
