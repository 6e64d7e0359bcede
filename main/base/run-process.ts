import { type ChildProcess, spawn } from 'node:child_process'
import { awakeTimeout } from './awake-timeout'
import { endsWithApp } from './lifetime'

/** How long the pipes of an ended child may stay open before its result is told anyway. */
const DRAIN_TIMEOUT_MS = 500

export interface RunOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  /** After this many milliseconds the child and its group are killed. */
  timeoutMs?: number
  /** Bytes kept of each stream; what comes after is read and dropped. Default 16 MiB. */
  maxOutputBytes?: number
  input?: string | Uint8Array
  /** Of the output in the result; "latin1" keeps every byte. */
  encoding?: BufferEncoding
  signal?: AbortSignal
  /** For work that must not be left half done: it goes on when the application quits. */
  outlivesApp?: boolean
  /** Passes the last argument through to cmd.exe as it stands. */
  windowsVerbatimArguments?: boolean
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
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], {
      stdio: 'ignore',
      windowsHide: true,
    }).on('error', () => child.kill('SIGKILL'))
    return
  }
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    child.kill('SIGKILL')
  }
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
export function runProcess(
  file: string,
  args: string[],
  options: RunOptions = {},
): Promise<RunResult> {
  const { timeoutMs, maxOutputBytes = 16 * 1024 * 1024, input, signal, onOutput } = options
  const { encoding = 'utf8' } = options
  return new Promise((resolve, reject) => {
    const child = spawn(file, args, {
      cwd: options.cwd,
      env: options.env,
      windowsHide: true,
      windowsVerbatimArguments: options.windowsVerbatimArguments,
      detached: process.platform !== 'win32',
      stdio: [input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
    })
    const stdout = collect(
      maxOutputBytes,
      encoding,
      onOutput && ((text) => onOutput(text, 'stdout')),
    )
    const stderr = collect(
      maxOutputBytes,
      encoding,
      onOutput && ((text) => onOutput(text, 'stderr')),
    )
    child.stdout?.on('data', stdout.add)
    child.stderr?.on('data', stderr.add)

    let timedOut = false
    let aborted = false
    let drain: NodeJS.Timeout | undefined
    const cancelLimit =
      timeoutMs !== undefined &&
      awakeTimeout(() => {
        timedOut = true
        killGroup(child)
      }, timeoutMs)
    const onAbort = () => {
      aborted = true
      killGroup(child)
    }
    const ended = options.outlivesApp ? () => {} : endsWithApp(file, onAbort)
    const settle = () => {
      ended()
      if (cancelLimit) cancelLimit()
      clearTimeout(drain)
      signal?.removeEventListener('abort', onAbort)
    }
    child.once('error', (error) => {
      settle()
      reject(error)
    })
    const finish = (code: number | null, exitSignal: NodeJS.Signals | null) => {
      settle()
      child.off('close', finish)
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
    child.once('close', finish)
    child.once('exit', (code, exitSignal) => {
      // The child has ended in time: what it left behind is not ours to stop.
      ended()
      if (cancelLimit) cancelLimit()
      signal?.removeEventListener('abort', onAbort)
      // After a pause of ours too, what the child wrote is read before it is told.
      const finishNext = () => setImmediate(finish, code, exitSignal)
      drain = setTimeout(finishNext, DRAIN_TIMEOUT_MS)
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
