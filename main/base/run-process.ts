import type { ChildProcess } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { awakeTimeout } from './awake-timeout'
import { endsWithApp } from './lifetime'
import { afterOutput, killWindowsTree, sendSignal } from './processes'
import { expectAnswer } from './silent-drive'
import { spawn } from './spawn'

export interface RunOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  /** After this many milliseconds the child and its group are killed. */
  timeoutMs?: number
  /** Lets who is told to stop put things back for so long; without it all are killed at once. */
  graceMs?: number
  /** Bytes kept of each stream; what comes after is read and dropped. Default 16 MiB. */
  maxOutputBytes?: number
  input?: string | Uint8Array
  /** Of the output in the result; "latin1" keeps every byte. */
  encoding?: BufferEncoding
  signal?: AbortSignal
  /** For work that must not be left half done: it goes on when the application quits. */
  outlivesApp?: boolean
  /** Told the child's group when it starts; the answer is called once the child has ended. */
  guard?: (group: number) => () => void
  /** What the child leaves running in its group ends with it. */
  endsGroup?: boolean
  /** Passes the last argument through to cmd.exe as it stands. */
  windowsVerbatimArguments?: boolean
  /** Open files for the child's input, output and errors. Nothing is then piped or collected. */
  handles?: number[]
  /** Sees the text as it comes, each stream decoded on its own. */
  onOutput?: (text: string, stream: 'stdout' | 'stderr') => void
}

export interface RunResult {
  /** Null when a signal ended the child. */
  code: number | null
  signal: NodeJS.Signals | null
  stdout: string
  stderr: string
  timedOut: boolean
  aborted: boolean
  truncated: boolean
}

/** Kills a child started in its own group, with everything that stayed in that group. */
function killGroup(child: ChildProcess): void {
  if (!child.pid) return
  if (process.platform === 'win32') killWindowsTree(child)
  else if (!sendSignal(-child.pid, 'SIGKILL')) child.kill('SIGKILL')
}

const STILL_THERE_MS = 50

async function endGroup(child: ChildProcess, graceMs: number): Promise<void> {
  if (child.pid && graceMs > 0 && process.platform !== 'win32') {
    const end = performance.now() + graceMs
    sendSignal(-child.pid, 'SIGTERM')
    while (sendSignal(-child.pid, 0)) {
      if (performance.now() > end) break
      await sleep(STILL_THERE_MS)
    }
  }
  killGroup(child)
}

function collect(limit: number, encoding: BufferEncoding, onText?: (text: string) => void) {
  const chunks: Buffer[] = []
  const decoder = new TextDecoder()
  let size = 0
  let truncated = false
  return {
    add(chunk: Buffer) {
      onText?.(decoder.decode(chunk, { stream: true }))
      const room = limit - size
      if (chunk.length > room) truncated = true
      if (room <= 0) return
      const kept = chunk.subarray(0, room)
      chunks.push(kept)
      size += kept.length
    },
    text: () => Buffer.concat(chunks).toString(encoding),
    isTruncated: () => truncated,
  }
}

/**
 * Runs a program to its end, without a shell. Resolves whatever its exit code;
 * rejects only when it could not be started.
 */
export async function runProcess(
  file: string,
  args: string[],
  options: RunOptions = {},
): Promise<RunResult> {
  if (options.cwd) await expectAnswer(options.cwd)
  return run(file, args, options)
}

function run(file: string, args: string[], options: RunOptions): Promise<RunResult> {
  const { timeoutMs, maxOutputBytes = 16 * 1024 * 1024, input, signal, onOutput } = options
  const { encoding = 'utf8', graceMs = 0 } = options
  return new Promise((resolve, reject) => {
    const child = spawn(file, args, {
      cwd: options.cwd,
      env: options.env,
      windowsHide: true,
      windowsVerbatimArguments: options.windowsVerbatimArguments,
      detached: process.platform !== 'win32',
      stdio: options.handles ?? [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    })
    const collectFrom = (stream: 'stdout' | 'stderr') =>
      collect(maxOutputBytes, encoding, onOutput && ((text) => onOutput(text, stream)))
    const stdout = collectFrom('stdout')
    const stderr = collectFrom('stderr')
    child.stdout?.on('data', stdout.add)
    child.stderr?.on('data', stderr.add)

    const release = child.pid && process.platform !== 'win32' && options.guard?.(child.pid)

    let timedOut = false
    let aborted = false
    let ending: Promise<void> | undefined
    const endAll = () => {
      ending ??= endGroup(child, graceMs)
      return ending
    }
    const cancelLimit =
      timeoutMs !== undefined &&
      awakeTimeout(() => {
        timedOut = true
        void endAll()
      }, timeoutMs)
    const onAbort = () => {
      aborted = true
      return endAll()
    }
    const ended = options.outlivesApp ? () => {} : endsWithApp(file, onAbort)
    const settle = () => {
      ended()
      if (cancelLimit) cancelLimit()
      signal?.removeEventListener('abort', onAbort)
    }
    child.once('error', (error) => {
      settle()
      if (release) release()
      reject(error)
    })
    const finish = async (code: number | null, exitSignal: NodeJS.Signals | null) => {
      // Whatever the child had started may still be putting things back.
      if (ending) await ending
      if (release) release()
      // Whoever still writes there, such as a job that a git hook left running, may go on.
      child.stdout?.off('data', stdout.add).resume()
      child.stderr?.off('data', stderr.add).resume()
      resolve({
        code,
        signal: exitSignal,
        stdout: stdout.text(),
        stderr: stderr.text(),
        timedOut,
        aborted,
        truncated: stdout.isTruncated() || stderr.isTruncated(),
      })
    }
    child.once('exit', (code, exitSignal) => {
      // Otherwise the child has ended in time, and what it left behind is not ours to stop.
      if (options.endsGroup) killGroup(child)
      settle()
      afterOutput(child, () => void finish(code, exitSignal))
    })
    if (signal?.aborted) onAbort()
    else signal?.addEventListener('abort', onAbort, { once: true })
    if (input !== undefined) {
      // A child that ends without reading its input is no failure of ours.
      child.stdin?.on('error', () => {})
      child.stdin?.end(input)
    }
  })
}
