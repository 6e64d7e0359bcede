import { constants } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import { type Translate, t } from '../../shared/i18n'
import { exists } from '../base/exists'
import { type RunOptions, type RunResult, runProcess } from '../base/run-process'
import { runWithoutPipes } from '../base/run-without-pipes'
import { withoutCredentials } from '../base/without-credentials'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { findOnce, forgetting } from './known-commands'
import { findOwnCommand } from './own-commands'
import { isRepositoryTrusted, UntrustedRepositoryError } from './repository-trust'

const GIT_FATAL_EXIT_CODE = 128
const MISSING_REPOSITORY_PATTERN = /not a git repository|this operation must be run in a work tree/i

/**
 * LFS writes hooks into the folder that it is told, and makes it first: nothing can be made below a
 * file. On Windows it would take `/dev/null` for a path within the repository.
 */
const NO_HOOKS = `core.hooksPath=${process.execPath}`
/** Git's own settings belong to the repository, and it may be there to do harm by being looked at. */
const LOOKING_ARGS = [
  ...['-c', 'core.fsmonitor=false', '-c', NO_HOOKS],
  // Of all commands, a diff takes the lock of the index even where it is told not to.
  ...['-c', 'diff.autoRefreshIndex=false'],
  // From 2.40 on, even a forbidden fetch first asks this address. Up to 2.44, nothing else stops that.
  ...['-c', 'fetch.bundleURI='],
  // On Windows, it could take our variables from git's children. This is its default.
  ...['-c', 'core.unsetenvvars=PERL5LIB'],
]
/** Windows allows a path 260 characters, of which the folder of our worktrees takes nearly half. */
const longPathArgs = () => (process.platform === 'win32' ? ['-c', 'core.longpaths=true'] : [])
/** Hooks may print any amount, and what went wrong stands at its end. */
const MAX_DETAIL_CHARS = 10_000
const MAX_PRINTED_BYTES = 16 * 1024 * 1024
const CHECK_TIMEOUT_MS = 30_000

/**
 * These pass no file of their folder through a filter; any other command may. A worktree is
 * removed only after a look at it, which is checked in that worktree.
 */
const WITHOUT_FILTERS = new Set([
  ...['rev-parse', 'config', 'symbolic-ref', 'for-each-ref', 'check-ref-format', 'update-ref'],
  ...['branch', 'log', 'rev-list', 'merge-base', 'diff-tree', 'ls-files', 'ls-remote', 'push'],
  ...['worktree list', 'worktree prune', 'worktree remove'],
])
/** As we use them, these change the index alone: the branch and its settings stay. */
const INDEX_ONLY = new Set(['add', 'reset', 'rm'])
/**
 * A partial clone fetches what it lacks, by programs that its configuration may name. Older releases
 * know only a list of allowed protocols, so this one has a name that no configuration can guess.
 */
const NO_FETCH_ENV = { GIT_NO_LAZY_FETCH: '1', GIT_ALLOW_PROTOCOL: randomUUID() }
const REFUSED_FETCH_PATTERN = /lazy fetching disabled|transport '.*' not allowed/
/** They change what a path that we name means. */
const PATHSPEC_SETTINGS = ['LITERAL', 'GLOB', 'NOGLOB', 'ICASE'].map((k) => `GIT_${k}_PATHSPECS`)

interface GitOutput {
  stdout: string
  stderr: string
}

/** What a git hook or alias hands to the programs it starts. */
const CALLERS_REPOSITORY = [
  ...['GIT_DIR', 'GIT_WORK_TREE', 'GIT_INDEX_FILE', 'GIT_COMMON_DIR', 'GIT_PREFIX'],
  ...['GIT_OBJECT_DIRECTORY', 'GIT_ALTERNATE_OBJECT_DIRECTORIES', 'GIT_NAMESPACE'],
]

/** Else every workspace, agent and terminal would work in the repository that we were started in. */
export function forgetCallersRepository(env: NodeJS.ProcessEnv): void {
  for (const name of CALLERS_REPOSITORY) delete env[name]
}

/**
 * What git says is parsed, so it must not follow the user's language. All else of the locale stays as in
 * a terminal, for hooks and filters: they may count characters.
 */
function withEnglishMessages({ LC_ALL, ...env }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (LC_ALL) {
    // It stands for all the others, the messages too.
    for (const name of Object.keys(env)) if (name.startsWith('LC_')) delete env[name]
    env.LANG = LC_ALL
  }
  return { ...env, LC_MESSAGES: 'C' }
}

/**
 * Nobody sees a question in the terminal that we were started from: without one, git says what is
 * missing, and a signing program asks in a window of its own or gives up.
 */
function gitEnv(base: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const { GPG_TTY: _, ...env } = withEnglishMessages(base)
  for (const name of PATHSPEC_SETTINGS) delete env[name]
  return { ...env, GIT_TERMINAL_PROMPT: '0' }
}

/**
 * For calls that merely look, and may do so at any moment: git then leaves the index alone,
 * whose lock would make a commit fail that the agent or the user runs at that moment.
 */
export function lookingGitEnv(): NodeJS.ProcessEnv {
  return { ...process.env, GIT_OPTIONAL_LOCKS: '0' }
}

const commandText = (args: readonly string[]) => withoutCredentials(`git ${args.join(' ')}`)

export function describeGitFailure(
  args: readonly string[],
  stdout: string,
  stderr: string,
  translate: Translate = t,
): string {
  const command = commandText(args)
  const said = withoutCredentials(stderr || stdout).trim()
  const detail = said.length > MAX_DETAIL_CHARS ? `…${said.slice(-MAX_DETAIL_CHARS)}` : said
  return detail
    ? translate('errors.git.commandFailedWithDetail', { command, detail })
    : translate('errors.git.commandFailed', { command })
}

/** Git ran and refused, or was ended by a signal (then without an exit code). */
export class GitCommandError extends Error {
  override readonly name = 'GitCommandError'

  constructor(
    readonly args: readonly string[],
    readonly exitCode: number | undefined,
    readonly stdout: string,
    readonly stderr: string,
  ) {
    super(describeGitFailure(args, stdout, stderr))
  }
}

/** For `catch`: the system says "spawn git ENOENT" of a missing program and of a missing folder. */
export function nameWhatIsMissing(
  program: string,
  cwd: string,
): (error: unknown) => Promise<never> {
  return async (cause) => {
    if (!isGitUnavailableError(cause)) throw cause
    const text = (await exists(cwd))
      ? t('errors.git.programMissing', { program })
      : t('errors.workspace.folderMissing', { path: cwd })
    throw Object.assign(new Error(text, { cause }), { code: 'ENOENT' })
  }
}

type GitOptions = Pick<
  RunOptions,
  'env' | 'timeoutMs' | 'maxOutputBytes' | 'input' | 'encoding' | 'onOutput'
> & { mayCut?: boolean }

function outputOf(args: readonly string[], result: RunResult): GitOutput {
  const { code, stdout, stderr } = result
  if (result.timedOut) {
    throw new Error(t('errors.git.subprocessTimedOut', { command: commandText(args) }))
  }
  if (code !== 0) throw new GitCommandError(args, code ?? undefined, stdout, stderr)
  return { stdout, stderr }
}

async function readFromGit(
  args: readonly string[],
  cwd: string,
  { env, maxOutputBytes = constants.MAX_STRING_LENGTH, mayCut = false, ...options }: GitOptions,
): Promise<GitOutput> {
  const result = await runProcess('git', [...longPathArgs(), ...LOOKING_ARGS, ...args], {
    cwd,
    env: gitEnv(env),
    maxOutputBytes,
    ...options,
    // Whoever doesn't merely look may hold locks.
    outlivesApp: env?.GIT_OPTIONAL_LOCKS !== '0',
  }).catch(nameWhatIsMissing('Git', cwd))
  if (result.truncated && !mayCut) throw new Error(`more than ${maxOutputBytes} bytes of output`)
  return outputOf(args, result)
}

/** Tries without the network first, so that only a repository which needs it is asked about. */
async function readLocally(args: readonly string[], cwd: string, options: GitOptions) {
  try {
    const env = { ...(options.env ?? process.env), ...NO_FETCH_ENV }
    return await readFromGit(args, cwd, { ...options, env })
  } catch (error) {
    const wouldFetch = error instanceof GitCommandError && REFUSED_FETCH_PATTERN.test(error.stderr)
    if (!wouldFetch) throw error
    if (!(await isRepositoryTrusted(cwd))) throw new UntrustedRepositoryError()
    return readFromGit(args, cwd, options)
  }
}

async function askAboutCommands(args: string[], cwd: string): Promise<string> {
  // With it, `git config` alone would read another file.
  const { GIT_CONFIG: _, ...env } = lookingGitEnv()
  try {
    const options = { env, encoding: 'latin1' as const, timeoutMs: CHECK_TIMEOUT_MS }
    return (await readLocally(args, cwd, options)).stdout
  } catch (error) {
    if (isMissingRepositoryError(error)) return ''
    throw error
  }
}

function commandOf(args: readonly string[]): string {
  const [name = '', action] = args.filter(
    (arg, at) => !arg.startsWith('-') && !['-c', '-C'].includes(args[at - 1] ?? ''),
  )
  return name === 'worktree' ? `${name} ${action}` : name
}

async function refuseUntrustedFilters(args: readonly string[], cwd: string): Promise<void> {
  if (WITHOUT_FILTERS.has(commandOf(args)) || workspaceTrustStore.isTrusted(cwd)) return
  const command = await findOnce(cwd, () => findOwnCommand(cwd, askAboutCommands))
  if (command !== null && !(await isRepositoryTrusted(cwd))) {
    throw new UntrustedRepositoryError(command)
  }
}

/**
 * For what reads a repository, and runs none of its programs unless the user trusts it. Output beyond
 * the limit is a failure, since half of it would mislead, unless the caller says its beginning will do.
 */
export async function execGit(
  args: readonly string[],
  cwd: string,
  options: GitOptions = {},
): Promise<GitOutput> {
  await refuseUntrustedFilters(args, cwd)
  // It may ask for a password.
  if (commandOf(args) === 'ls-remote') return forgetting(() => readFromGit(args, cwd, options))
  const isTrusted = workspaceTrustStore.isTrusted(cwd)
  return isTrusted ? readFromGit(args, cwd, options) : readLocally(args, cwd, options)
}

/** Waits for git however long it takes. */
export function runGit(
  args: readonly string[],
  cwd: string,
  env?: NodeJS.ProcessEnv,
): Promise<GitOutput> {
  return execGit(args, cwd, { env })
}

/**
 * For what changes a repository, and so may run hooks. These print any amount, and go on when the
 * application quits: one may have put the user's edits aside, and is yet to bring them back.
 */
export async function changeWithGit(
  args: readonly string[],
  cwd: string,
  input?: string | Uint8Array,
): Promise<GitOutput> {
  await refuseUntrustedFilters(args, cwd)
  const options = { cwd, env: gitEnv(), input, maxOutputBytes: MAX_PRINTED_BYTES }
  const run = () =>
    runWithoutPipes('git', [...longPathArgs(), ...args], options).catch(
      nameWhatIsMissing('Git', cwd),
    )
  const result = await (INDEX_ONLY.has(commandOf(args)) ? run() : forgetting(run))
  return outputOf(args, result)
}

/** Without the line's end alone: the name of a folder may end in a blank. */
export async function gitValue(args: readonly string[], cwd: string): Promise<string> {
  return (await runGit(args, cwd)).stdout.replace(/\r?\n$/, '')
}

/** Whether a branch, or HEAD, has one yet. */
export const hasCommit = (cwd: string, ref: string): Promise<boolean> =>
  runGit(['rev-parse', '--verify', '--quiet', ref], cwd).then(
    () => true,
    () => false,
  )

export function isMissingRepositoryError(error: unknown): boolean {
  return (
    error instanceof GitCommandError &&
    error.exitCode === GIT_FATAL_EXIT_CODE &&
    MISSING_REPOSITORY_PATTERN.test(error.stderr)
  )
}

/** Also true when the folder is missing: the system reports both alike, so callers look at the folder. */
export function isGitUnavailableError(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false
  const { code, message } = error as { code?: unknown; message?: unknown }
  return (
    code === 'ENOENT' ||
    (typeof message === 'string' && /spawn git(\.[a-z]+)? ENOENT/i.test(message))
  )
}
