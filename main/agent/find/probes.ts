import { readdir, stat } from 'node:fs/promises'
import { type PlatformPath, posix, win32 } from 'node:path'
import { runProcess } from '../../base/run-process'
import { vellInstallRoot } from '../install-layout'
import { escapeCmdSpawn, toSpawnCommand } from '../process/cmd-quoting'
import { childProcessEnv } from '../process/run-environment'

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
  exists(path: string): Promise<boolean>
  isDirectory(path: string): Promise<boolean>
  listDir(path: string): Promise<string[]>
  /** The standard output of a short run, or null when it failed or printed nothing. */
  capture(command: string, args: string[], options: CaptureOptions): Promise<string | null>
  readonly appInstallRoot: string
}

const FS_ACCESS_ERROR_CODES = ['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP']

async function unlessInaccessible<T>(reading: Promise<T>, otherwise: T): Promise<T> {
  try {
    return await reading
  } catch (error) {
    if (FS_ACCESS_ERROR_CODES.includes((error as NodeJS.ErrnoException).code ?? '')) {
      return otherwise
    }
    throw error
  }
}

/** Kills running probes when the application exits: their time-outs would die with it. */
const ourExit = new AbortController()
process.once('exit', () => ourExit.abort())

export async function runCapture(
  command: string,
  args: string[],
  { shell, timeoutMs, pathEnv }: CaptureOptions,
): Promise<string | null> {
  const { file, ...run } = toSpawnCommand(shell, escapeCmdSpawn(shell, command, args))
  const result = await runProcess(file, run.args, {
    env: childProcessEnv(shell, { ...process.env, PATH: pathEnv }),
    windowsVerbatimArguments: run.windowsVerbatimArguments,
    timeoutMs,
    signal: ourExit.signal,
  }).catch(() => null)
  return result?.code === 0 && !result.timedOut && result.stdout ? result.stdout : null
}

const ANSWER_TTL_MS = 5_000
const answers = new Map<string, Promise<string | null>>()

/** Caches a probe's output: one start runs several searches, and shell and npm take seconds. */
function captureOnce(...question: Parameters<typeof runCapture>): Promise<string | null> {
  const key = JSON.stringify(question)
  const known = answers.get(key)
  if (known) return known
  const answer = runCapture(...question).finally(() => {
    setTimeout(() => answers.delete(key), ANSWER_TTL_MS).unref()
  })
  answers.set(key, answer)
  return answer
}

export const RESOLUTION_DEPS: ResolutionProbes = {
  isWindows: process.platform === 'win32',
  env: process.env,
  exists: (path) =>
    unlessInaccessible(
      stat(path).then(() => true),
      false,
    ),
  isDirectory: (path) =>
    unlessInaccessible(
      stat(path).then((stats) => stats.isDirectory()),
      false,
    ),
  listDir: (path) => unlessInaccessible(readdir(path), []),
  capture: captureOnce,
  // Asked each time: the data directory is fixed during start-up.
  get appInstallRoot() {
    return vellInstallRoot()
  },
}

export const pathsOf = (probes: ResolutionProbes): PlatformPath =>
  probes.isWindows ? win32 : posix

export const homeOf = ({ env }: Pick<ResolutionProbes, 'env'>): string =>
  env.HOME || env.USERPROFILE || ''

export const isUsableFile = async (probes: ResolutionProbes, path: string): Promise<boolean> =>
  (await probes.exists(path)) && !(await probes.isDirectory(path))

export async function firstExisting(
  probes: ResolutionProbes,
  paths: Iterable<string>,
): Promise<string | null> {
  for (const path of paths) if (await probes.exists(path)) return path
  return null
}

export async function firstUsableFile(
  probes: ResolutionProbes,
  paths: Iterable<string>,
): Promise<string | null> {
  for (const path of paths) if (await isUsableFile(probes, path)) return path
  return null
}
