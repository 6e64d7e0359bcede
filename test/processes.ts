import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

/** Whether a process runs. One that ended but that nobody has reaped yet does not. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0)
  } catch {
    return false
  }
  try {
    return !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return process.platform !== 'linux'
  }
}

/** Waits until a process has ended; fails when it outlives the wait. */
export async function gone(pid: number, withinMs = 10_000): Promise<void> {
  const end = Date.now() + withinMs
  while (isAlive(pid)) {
    if (Date.now() > end) throw new Error(`Process ${pid} is still running`)
    await sleep(20)
  }
}
