import { isUtf8 } from 'node:buffer'
import { join, sep } from 'node:path'
import { gitDiffArgs } from '../../shared/git/diff'
import { quoteGitBytes, readQuotedGitBytes } from '../../shared/git/paths'
import {
  type ChangedPaths,
  groupChangedPaths,
  type PorcelainEntry,
  parsePorcelainZEntries,
} from '../../shared/git/status'
import { changeWithGit, execGit, lookingGitEnv } from './run-git'

/** Nearly all names are, and there may be very many. */
const ASCII = /^[\0-\x7f]*$/

/** A name that is no UTF-8 is told as git prints it: two such names would else read alike. */
export function nameOf(bytes: string): string {
  if (ASCII.test(bytes)) return bytes
  const name = Buffer.from(bytes, 'latin1')
  return isUtf8(name) ? name.toString('utf8') : (quoteGitBytes(name) ?? bytes)
}

/** What git calls the file that has this name here. */
export function bytesOfName(name: string): Buffer {
  const quoted = readQuotedGitBytes(name, 0)
  return quoted?.end === name.length && !isUtf8(quoted.bytes)
    ? Buffer.from(quoted.bytes)
    : Buffer.from(name)
}

export function pathOnDisk(folder: string, name: string): string | Buffer {
  const bytes = bytesOfName(name)
  return isUtf8(bytes) ? join(folder, name) : Buffer.concat([Buffer.from(folder + sep), bytes])
}

/** Of a command that ends each row with a zero byte; names in them are still to be read. */
export async function listRows(args: string[], cwd: string): Promise<string[]> {
  const { stdout } = await execGit(args, cwd, { env: lookingGitEnv(), encoding: 'latin1' })
  return stdout.split('\0').filter(Boolean)
}

/** Of a command that ends each name with a zero byte. */
export const listNames = async (args: string[], cwd: string): Promise<string[]> =>
  (await listRows(args, cwd)).map(nameOf)

const LINE_COUNTS = /^\S+\t\S+\t/

/**
 * Known files that differ from the index, as paths from the checkout's top. By their lines, since
 * a mere list of names would hold files that were only touched or got other line endings.
 */
export async function listUnstaged(cwd: string, ...pathspec: string[]): Promise<string[]> {
  const args = gitDiffArgs('--no-renames', '--numstat', '-z', ...pathspec)
  return (await listRows(args, cwd)).map((row) => nameOf(row.replace(LINE_COUNTS, '')))
}

/** For the input of a command that reads them so. */
export const joinNames = (names: readonly string[], prefix = ''): Buffer =>
  Buffer.concat(names.flatMap((name) => [Buffer.from(prefix), bytesOfName(name), Buffer.of(0)]))

/** Before a path that is a name and no pattern. Hooks would inherit `--literal-pathspecs`. */
export const LITERAL_PATH = ':(literal)'

const PATHS_FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']
const PATH_FROM_TOP = ':(top,literal)'

/** Changes these alone, named from the checkout's top. Too many would not fit a command line. */
export async function runOnPaths(command: string[], cwd: string, paths: readonly string[]) {
  await changeWithGit([...command, ...PATHS_FROM_INPUT], cwd, joinNames(paths, PATH_FROM_TOP))
}

interface StatusLimits {
  timeoutMs?: number
  maxOutputBytes?: number
}

/** What differs from the last commit, in the whole repository, with every new file by itself. */
export async function readStatus(
  cwd: string,
  limits: StatusLimits = {},
  ...more: string[]
): Promise<string> {
  const args = ['status', '--porcelain=v1', '-z', '--untracked-files=all', ...more]
  const options = { ...limits, env: lookingGitEnv(), encoding: 'latin1' as const }
  return (await execGit(args, cwd, options)).stdout
}

export const statusEntries = (status: string): PorcelainEntry[] =>
  parsePorcelainZEntries(status).map((entry) => ({
    ...entry,
    path: nameOf(entry.path),
    originalPath: entry.originalPath && nameOf(entry.originalPath),
  }))

export const listChangedPaths = async (cwd: string): Promise<ChangedPaths> =>
  groupChangedPaths(statusEntries(await readStatus(cwd)))
