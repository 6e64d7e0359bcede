import type { ChildProcess } from 'node:child_process'
import { endsWithApp } from './lifetime'
import { spawn } from './spawn'

export function processExists(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** A negative id means a process group. False when nobody was there to get the signal. */
export function sendSignal(pid: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, signal)
  } catch {
    return false
  }
}

export const hasExited = (child: ChildProcess): boolean =>
  child.exitCode !== null || child.signalCode !== null

const TASKKILL_TIMEOUT_MS = 4000

/** Windows has no groups: its own tool finds what a process has started. */
export function killWindowsTree(root: ChildProcess): void {
  // Its id may be that of another program by now.
  if (hasExited(root)) return
  const args = ['/pid', String(root.pid), '/t', '/f']
  const options = { stdio: 'ignore', windowsHide: true, timeout: TASKKILL_TIMEOUT_MS } as const
  const ended = new Promise<void>((resolve) => {
    const finish = () => {
      root.kill()
      resolve()
    }
    spawn('taskkill', args, options).on('error', finish).on('exit', finish)
  })
  // It would die with us, its work half done.
  const takeBack = endsWithApp(`taskkill of ${root.pid}`, () => ended)
  void ended.then(takeBack)
}

/** How long the pipes of an ended child may stay open before its end is told anyway. */
const DRAIN_TIMEOUT_MS = 500

/**
 * To be called at a child's exit: reports once all that it wrote has been read, or soon, since
 * a process that it left behind may hold its pipes open. Answers how to call the report off.
 */
export function afterOutput(child: ChildProcess, report: () => void): () => void {
  let last: NodeJS.Immediate | undefined
  const callOff = () => {
    clearTimeout(drain)
    clearImmediate(last)
    child.off('close', finish)
  }
  const finish = () => {
    callOff()
    report()
  }
  const drain = setTimeout(() => {
    // After a pause of ours too, what the child wrote is read first.
    last = setImmediate(finish)
  }, DRAIN_TIMEOUT_MS)
  child.once('close', finish)
  return callOff
}
