import { spawnSync } from 'node:child_process'
import { readdirSync, statSync } from 'node:fs'
import { type PlatformPath, posix, win32 } from 'node:path'
import { runProcess } from '../base/run-process'
import { escapeCmdSpawn, toSpawnCommand } from './cmd-quoting'
import { vellInstallRoot } from './install-layout'
import { childProcessEnv } from './run-environment'

export interface CaptureOptions {
  /** Through the system's command interpreter; Windows' launcher files need it. */
  shell: boolean
  timeoutMs: number
  pathEnv: string
}

/** All that a search for an agent reads of the machine. */
export interface ResolutionProbes {
  isWindows: boolean
  env: NodeJS.ProcessEnv
  exists(path: string): boolean
  isDirectory(path: string): boolean
  listDir(path: string): string[]
  /** The standard output of a short run, or null when it failed or printed nothing. */
  capture(command: string, args: string[], options: CaptureOptions): string | null
  readonly appInstallRoot: string
}

const FS_ACCESS_ERROR_CODES = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP']

function unlessInaccessible<T>(read: () => T, otherwise: T): T {
  try {
    return read()
  } catch (error) {
    if (FS_ACCESS_ERROR_CODES.includes((error as NodeJS.ErrnoException).code ?? '')) {
      return otherwise
    }
    throw error
  }
}

export function runCapture(
  command: string,
  args: string[],
  { shell, timeoutMs, pathEnv }: CaptureOptions,
): string | null {
  return unlessInaccessible(() => {
    const { file, ...run } = toSpawnCommand(shell, escapeCmdSpawn(shell, command, args))
    const options = {
      windowsVerbatimArguments: run.windowsVerbatimArguments,
      windowsHide: true,
      // A session of its own, so that an interactive shell can't take our terminal.
      detached: process.platform !== 'win32',
      env: childProcessEnv(shell, { ...process.env, PATH: pathEnv }),
      encoding: 'utf8' as const,
      input: '',
      timeout: timeoutMs,
      // Interactive shells ignore the milder signal.
      killSignal: 'SIGKILL' as const,
    }
    const result = spawnSync(file, run.args, options)
    if (result.error && result.pid && process.platform !== 'win32') killGroup(result.pid)
    return result.status === 0 && result.stdout ? result.stdout : null
  }, null)
}

function killGroup(pid: number): void {
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    // Nothing was left of it.
  }
}

const ANSWER_TTL_MS = 5_000
const answers = new Map<string, { at: number; output: string | null }>()

type Question = Parameters<ResolutionProbes['capture']>
const keyOf = (question: Question) => JSON.stringify(question)

function knownAnswer(question: Question) {
  const answer = answers.get(keyOf(question))
  return answer && Math.abs(Date.now() - answer.at) < ANSWER_TTL_MS ? answer : undefined
}

/** One start searches several times over, and everything waits while shell and npm answer. */
function captureOnce(...question: Question): string | null {
  const known = knownAnswer(question)
  if (known) return known.output
  const output = runCapture(...question)
  answers.set(keyOf(question), { at: Date.now(), output })
  return output
}

export const RESOLUTION_DEPS: ResolutionProbes = {
  isWindows: process.platform === 'win32',
  env: process.env,
  exists: (path) => unlessInaccessible(() => !!statSync(path), false),
  isDirectory: (path) => unlessInaccessible(() => statSync(path).isDirectory(), false),
  listDir: (path) => unlessInaccessible(() => readdirSync(path), []),
  capture: captureOnce,
  // Asked each time: the data directory is fixed during start-up.
  get appInstallRoot() {
    return vellInstallRoot()
  },
}

async function runInBackground(...question: Question): Promise<string | null> {
  const [command, args, { shell, timeoutMs, pathEnv }] = question
  const { file, ...run } = toSpawnCommand(shell, escapeCmdSpawn(shell, command, args))
  const result = await runProcess(file, run.args, {
    env: childProcessEnv(shell, { ...process.env, PATH: pathEnv }),
    windowsVerbatimArguments: run.windowsVerbatimArguments,
    timeoutMs,
  }).catch(() => null)
  return result?.code === 0 && !result.timedOut && result.stdout ? result.stdout : null
}

/**
 * Gets a search its answers from shell and npm while everything else goes on, so that the search
 * itself, right after, holds nothing up. Which questions it has shows only as it gets on.
 */
export async function askAhead(search: (probes: ResolutionProbes) => unknown): Promise<void> {
  const told = new Map<string, string | null>()
  for (;;) {
    let open: Question | undefined
    const capture = (...question: Question) => {
      const key = keyOf(question)
      if (!told.has(key)) {
        const known = knownAnswer(question)
        if (!known) {
          open = question
          throw new Error('Not answered yet')
        }
        told.set(key, known.output)
      }
      return told.get(key)!
    }
    try {
      search({ ...RESOLUTION_DEPS, capture })
    } catch {
      // What else went wrong the search itself will tell.
    }
    if (!open) break
    told.set(keyOf(open), await runInBackground(...open))
  }
  for (const [key, output] of told) answers.set(key, { at: Date.now(), output })
}

export const pathsOf = (probes: ResolutionProbes): PlatformPath =>
  probes.isWindows ? win32 : posix

export const homeOf = ({ env }: Pick<ResolutionProbes, 'env'>): string =>
  env.HOME || env.USERPROFILE || ''

export const isUsableFile = (probes: ResolutionProbes, path: string): boolean =>
  probes.exists(path) && !probes.isDirectory(path)
