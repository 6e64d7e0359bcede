import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { gitDiffArgs, UNMERGED_LINE } from '../../shared/git/diff'
import { type Translate, t, tEnglish } from '../../shared/i18n'
import type { GitStatusEntry, ShownChanges, Versioned } from '../../shared/types/files'
import { appLog } from '../base/app-log'
import { LITERAL_PATH, nameOf, readStatus, statusEntries } from './changed-paths'
import { headerSides, readNewFilePatches } from './new-file-patches'
import { UntrustedRepositoryError } from './repository-trust'
import { execGit, isGitUnavailableError, isMissingRepositoryError, lookingGitEnv } from './run-git'

const GIT_OUTPUT_MAX_BUFFER_BYTES = 64 * 1024 * 1024
export const GIT_TIMEOUT_MS = 10_000
const SHORT_GIT_TIMEOUT_MS = 5_000
const LIST_UNTRACKED = ['ls-files', '--others', '--exclude-standard', '-z']
const IS_CHECKOUT = ['rev-parse', '--is-inside-work-tree']
/** Files in conflict are compared with our side; else git writes of them in a form of its own. */
const AS_PLAIN_DIFF = '--ours'
/** Looks back only where the words stand: a diff may be long, and is read again and again. */
const UNMERGED_NOTE =
  /\* Unmerged path (?<=(?:^|\n)\* Unmerged path )([^\n]*)\n(diff --git [^\n]*\n)?/g
const STATUS_UNCHANGED = ' '
const STATUS_UNTRACKED = '?'

const gitErrorLogged = new Set<string>()

const lookFor = async (
  encoding: BufferEncoding,
  folder: string,
  timeoutMs: number,
  args: string[],
) => {
  const limits = { timeoutMs, maxOutputBytes: GIT_OUTPUT_MAX_BUFFER_BYTES }
  return (await execGit(args, folder, { ...limits, env: lookingGitEnv(), encoding })).stdout
}
const look = (folder: string, timeoutMs: number, ...args: string[]) =>
  lookFor('utf8', folder, timeoutMs, args)

/** Outside a repository, or without git: nothing to show, and nothing wrong. */
const isBenignGitError = (error: unknown): boolean =>
  isGitUnavailableError(error) || isMissingRepositoryError(error)

function describeGitError(operation: string, error: unknown, translate: Translate = t): string {
  const { stderr, message } = (error ?? {}) as Record<string, unknown>
  const said = typeof stderr === 'string' ? stderr.trim().split(/\r?\n/)[0] : ''
  const detail = said || (typeof message === 'string' ? message : String(error))
  return translate('errors.git.commandFailedWithDetail', { command: `git ${operation}`, detail })
}

/** Views ask again and again: each failure is logged once a folder. */
function describeAndLogGitError(folder: string, operation: string, error: unknown): Error {
  const english = describeGitError(operation, error, tEnglish)
  const key = `${folder}:${english}`
  if (!gitErrorLogged.has(key)) {
    gitErrorLogged.add(key)
    appLog.warn('git', `${english} (${folder})`, error)
  }
  return new Error(describeGitError(operation, error))
}

/** "broken" when git fails for any other reason than that there is no repository. */
async function probeGitRepo(folder: string): Promise<'inside' | 'outside' | 'broken'> {
  try {
    await look(folder, SHORT_GIT_TIMEOUT_MS, 'rev-parse', '--git-dir')
    return 'inside'
  } catch (error) {
    return isBenignGitError(error) ? 'outside' : 'broken'
  }
}

async function orNothing<T>(
  folder: string,
  operation: string,
  nothing: T,
  run: () => Promise<T>,
  { needsGit = false } = {},
): Promise<T> {
  try {
    return await run()
  } catch (error) {
    if (error instanceof UntrustedRepositoryError) throw error
    if (needsGit && isGitUnavailableError(error) && existsSync(folder)) throw error
    if (isBenignGitError(error) || (await probeGitRepo(folder)) === 'outside') return nothing
    throw describeAndLogGitError(folder, operation, error)
  }
}

/** Names from the page are names, not patterns. */
const pathspecOf = (filePath?: string) => (filePath === undefined ? '.' : LITERAL_PATH + filePath)

const versionOf = (text: string) => createHash('sha1').update(text).digest('base64')

type GitStatus = Map<string, GitStatusEntry>

const statusByPath = (status: string): GitStatus =>
  new Map(
    statusEntries(status).map(({ index, worktree, path }) => [
      path,
      { index, worktree, isStaged: index !== STATUS_UNCHANGED && index !== STATUS_UNTRACKED },
    ]),
  )

/** By path inside the repository, of the whole repository. */
export function readGitStatus(folder: string, known?: string): Promise<Versioned<GitStatus>> {
  const nothing: Versioned<GitStatus> = { version: '', value: new Map() }
  return orNothing(folder, 'status', nothing, async () => {
    const limits = { timeoutMs: GIT_TIMEOUT_MS, maxOutputBytes: GIT_OUTPUT_MAX_BUFFER_BYTES }
    const status = await readStatus(folder, limits)
    const version = versionOf(status)
    return { version, value: version === known ? null : statusByPath(status) }
  })
}

export async function readGitBranch(folder: string): Promise<string | null> {
  try {
    return (await look(folder, SHORT_GIT_TIMEOUT_MS, 'branch', '--show-current')).trim() || null
  } catch {
    return null
  }
}

/** The folder's own path inside its repository, with a final "/". */
export function readGitPrefix(folder: string): Promise<string> {
  return orNothing(folder, 'rev-parse', '', async () =>
    (await look(folder, SHORT_GIT_TIMEOUT_MS, 'rev-parse', '--show-prefix')).replace(/\n$/, ''),
  )
}

async function readUntrackedDiffs(folder: string, pathspec: string): Promise<string> {
  const [listed, prefix] = await Promise.all([
    lookFor('latin1', folder, GIT_TIMEOUT_MS, [...LIST_UNTRACKED, '--', pathspec]),
    readGitPrefix(folder),
  ])
  const names = listed.split('\0').filter(Boolean).map(nameOf)
  return (await readNewFilePatches(folder, prefix, names, GIT_OUTPUT_MAX_BUFFER_BYTES)).join('\n')
}

/** Git's note stands before the patch that it is about, or alone where our side is still on disk. */
function markUnmerged(diff: string, encoding: BufferEncoding): string {
  return diff.replace(UNMERGED_NOTE, (_, path: string, next = '') => {
    const header = `diff --git ${headerSides(Buffer.from(path, encoding)).join(' ')}\n`
    return `${header}${UNMERGED_LINE}\n${next === header ? '' : next}`
  })
}

/**
 * Index against working tree, with the untracked files as new ones. Known files may be in any
 * encoding: only "latin1" keeps every byte of their patches.
 */
export function readUnstagedDiff(
  folder: string,
  filePath?: string,
  encoding: BufferEncoding = 'utf8',
): Promise<string> {
  const read = async () => {
    const pathspec = pathspecOf(filePath)
    const args = [...gitDiffArgs('--no-textconv', AS_PLAIN_DIFF), '--', pathspec]
    const [tracked, untracked] = await Promise.all([
      lookFor(encoding, folder, GIT_TIMEOUT_MS, args),
      readUntrackedDiffs(folder, pathspec),
    ])
    const added = encoding === 'utf8' ? untracked : Buffer.from(untracked).toString(encoding)
    return [markUnmerged(tracked, encoding), added].filter((text) => text.trim()).join('\n')
  }
  // A project full of changes would seem to have none.
  return orNothing(folder, 'diff', '', read, { needsGit: !filePath })
}

export function readStagedDiff(
  folder: string,
  filePath?: string,
  ...more: string[]
): Promise<string> {
  const read = async () => {
    const args = [...gitDiffArgs('--cached', '--no-textconv', ...more), '--', pathspecOf(filePath)]
    const diff = await look(folder, GIT_TIMEOUT_MS, ...args)
    // Without an index, as in a bare repository, all files would seem to have been deleted.
    const isCheckout = diff && (await look(folder, SHORT_GIT_TIMEOUT_MS, ...IS_CHECKOUT))
    return isCheckout.trim() === 'true' ? diff : ''
  }
  return orNothing(folder, 'staged diff', '', read, { needsGit: !filePath })
}

/** What a view of the changes shows, for as long as it is open. */
export async function readShownChanges(
  folder: string,
  isStaged: boolean,
  known?: string,
): Promise<Versioned<ShownChanges>> {
  const diff = await (isStaged ? readStagedDiff(folder) : readUnstagedDiff(folder))
  const isAllStaged =
    !isStaged && !diff && (await readStagedDiff(folder, undefined, '--name-only')) !== ''
  const version = isAllStaged ? 'all staged' : versionOf(diff)
  return { version, value: version === known ? null : { diff, isAllStaged } }
}
