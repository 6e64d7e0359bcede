/*
 * Runs a command line through the shell and joins stdout and stderr into one text, in the order
 * the chunks arrive. A callback hears the text so far while the command runs. An abort kills the
 * command, yet the promise still resolves, with `cancelled` set; an `error` event of the child,
 * such as a failed start, rejects it.
 */
import { spawn } from 'node:child_process'

export interface ShellResult {
  output: string
  exitCode: number | null
  cancelled: boolean
}

const KEPT_CHARACTERS = 60_000
const PROGRESS_INTERVAL_MS = 100

/** Runs a command line in the user's shell; stopping it ends all that it started. */
export function runShell(
  command: string,
  cwd: string,
  signal: AbortSignal,
  onOutput: (soFar: string) => void = () => {},
): Promise<ShellResult> {
  return new Promise((resolve, reject) => {
    // Detached, the child leads its own process group, which the negative pid in `stop` addresses
    // as a whole.
    const grouped = process.platform !== 'win32'
    const child = spawn(command, {
      cwd,
      shell: true,
      detached: grouped,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    let output = ''
    let toldAt = 0
    const add = (text: string) => {
      // Only the tail stays: 59,990 characters plus 30 new ones drop the oldest 20.
      output = (output + text).slice(-KEPT_CHARACTERS)
      // Text that comes too soon after the last call is kept, and told with a later chunk or the
      // final result.
      if (Date.now() - toldAt < PROGRESS_INTERVAL_MS) return
      toldAt = Date.now()
      onOutput(output)
    }
    child.stdout.setEncoding('utf8').on('data', add)
    child.stderr.setEncoding('utf8').on('data', add)
    const stop = () => {
      try {
        if (grouped && child.pid) process.kill(-child.pid, 'SIGKILL')
        else child.kill('SIGKILL')
      } catch {
        // It ended by itself just now.
      }
    }
    signal.addEventListener('abort', stop, { once: true })
    child.once('error', reject)
    // `close` comes after both pipes have ended, so no output is missing; `exitCode` is null after
    // a kill by signal.
    child.once('close', (exitCode) => {
      signal.removeEventListener('abort', stop)
      resolve({ output, exitCode, cancelled: signal.aborted })
    })
    // A signal that was aborted earlier fires no event any more.
    if (signal.aborted) stop()
  })
}
