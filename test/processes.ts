import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

export interface RunningProcess {
  pid: number
  command: string
  /** As it was at the start of the process. */
  env: Record<string, string>
}

const toEnv = (entries: string[]): Record<string, string> =>
  Object.fromEntries(
    entries
      .filter((entry) => entry.includes('='))
      .map((entry) => entry.split(/=(.*)/s).slice(0, 2)),
  )

function fromProc(pid?: number): RunningProcess[] {
  const ids = pid ? [pid] : readdirSync('/proc').map(Number).filter(Boolean)
  return ids.flatMap((id) => {
    const read = (file: string) => {
      try {
        return readFileSync(`/proc/${id}/${file}`, 'utf8')
      } catch {
        // It has just ended, or is another user's.
        return ''
      }
    }
    if (!/\) [^ZX] /.test(read('stat'))) return []
    const command = read('cmdline').replaceAll('\0', ' ').trim()
    return [{ pid: id, command, env: toEnv(read('environ').split('\0')) }]
  })
}

/** `ps` prints the environment behind the command, with nothing but spaces between its entries. */
function fromPs(pid?: number): RunningProcess[] {
  const which = pid ? ['eww', '-p', String(pid)] : ['axeww']
  const { stdout } = spawnSync('ps', [...which, '-o', 'pid=', '-o', 'stat=', '-o', 'command='], {
    encoding: 'utf8',
    maxBuffer: 256 * 1024 ** 2,
  })
  return [...stdout.matchAll(/^ *(\d+) +[^ZX\s]\S* +(.*)$/gm)].map(([, id, text]) => {
    const [command = '', ...entries] = text!.split(/ (?=[A-Za-z_]\w*=)/)
    return { pid: Number(id), command, env: toEnv(entries) }
  })
}

/** All that run, or the one. A process that ended but that nobody has reaped yet does not run. */
export const listProcesses: (pid?: number) => RunningProcess[] =
  existsSync('/proc/self') && !process.env.VELL_TEST_WITH_PS ? fromProc : fromPs

export const isAlive = (pid: number): boolean => pid > 0 && listProcesses(pid).length > 0

export const environmentOf = (pid: number): Record<string, string> =>
  listProcesses(pid)[0]?.env ?? {}

/** Waits until a process has ended; fails when it outlives the wait. */
export async function gone(pid: number, withinMs = 10_000): Promise<void> {
  const end = Date.now() + withinMs
  while (isAlive(pid)) {
    if (Date.now() > end) throw new Error(`Process ${pid} is still running`)
    await sleep(20)
  }
}
