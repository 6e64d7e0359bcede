import { constants } from 'node:buffer'
import { type Translate, t } from '../../shared/i18n'
import { exists } from '../base/exists'
import { type RunOptions, runProcess } from '../base/run-process'
import { withoutCredentials } from '../base/without-credentials'

/** What git prints is parsed, so it must not follow the user's language. */
const GIT_LOCALE_ENV = { LC_ALL: 'C', LANG: 'C' }
const GIT_FATAL_EXIT_CODE = 128
const MISSING_REPOSITORY_PATTERN = /not a git repository|this operation must be run in a work tree/i

/** Git's own settings belong to the repository, and it may be there to do harm by being looked at. */
const LOOKING_ARGS = [
  ...['-c', 'core.fsmonitor=false', '-c', 'core.hooksPath=/dev/null'],
  // Of all commands, a diff takes the lock of the index even where it is told not to.
  ...['-c', 'diff.autoRefreshIndex=false'],
]
/** Hooks may print any amount, and what went wrong stands at its end. */
const MAX_DETAIL_CHARS = 10_000
const MAX_PRINTED_BYTES = 16 * 1024 * 1024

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
 * Nobody sees a question in the terminal that we were started from: without one, git says what is
 * missing, and a signing program asks in a window of its own or gives up.
 */
function gitEnv(base: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const { GPG_TTY: _, ...env } = base
  return { ...env, ...GIT_LOCALE_ENV, GIT_TERMINAL_PROMPT: '0' }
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

/**
 * Every git child starts here. Output beyond the limit is a failure, since half of it would mislead,
 * save for who says that its beginning will do.
 */
export async function execGit(
  args: readonly string[],
  cwd: string,
  {
    env,
    maxOutputBytes = constants.MAX_STRING_LENGTH,
    mayCut = false,
    ...options
  }: GitOptions = {},
): Promise<GitOutput> {
  const isLooking = env?.GIT_OPTIONAL_LOCKS === '0'
  const result = await runProcess('git', [...(isLooking ? LOOKING_ARGS : []), ...args], {
    cwd,
    env: gitEnv(env),
    maxOutputBytes,
    ...options,
    // Whoever doesn't merely look may hold locks, or be half through a commit.
    outlivesApp: !isLooking,
  }).catch(nameWhatIsMissing('Git', cwd))
  const { code, stdout, stderr } = result
  if (result.timedOut) {
    throw new Error(t('errors.git.subprocessTimedOut', { command: commandText(args) }))
  }
  if (result.truncated && !mayCut) throw new Error(`more than ${maxOutputBytes} bytes of output`)
  if (code !== 0) throw new GitCommandError(args, code ?? undefined, stdout, stderr)
  return { stdout, stderr }
}

/** Waits for git however long it takes: a commit may run hooks, a push may ask the network. */
export function runGit(
  args: readonly string[],
  cwd: string,
  env?: NodeJS.ProcessEnv,
): Promise<GitOutput> {
  return execGit(args, cwd, { env })
}

/** For what changes a repository: what it prints, or its hooks do, is for people and of any length. */
export function changeWithGit(
  args: readonly string[],
  cwd: string,
  input?: string | Uint8Array,
): Promise<GitOutput> {
  const printed = { maxOutputBytes: MAX_PRINTED_BYTES, mayCut: true }
  return execGit(args, cwd, { ...printed, ...(input !== undefined && { input }) })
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
