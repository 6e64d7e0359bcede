import { type ChildProcess, type SpawnOptions, spawn as start } from 'node:child_process'
import { existsSync, openSync, readlinkSync } from 'node:fs'

/** Of the usual shells the one that can close a handle above 9. */
const BASH = '/bin/bash'

const terminals = new Set<number>()
let nothing: number | undefined

/** For the handle by which we read and type in a terminal, which its library leaves inheritable. */
export function hideFromChildren(terminal: number): void {
  if (process.platform === 'linux') terminals.add(terminal)
}

/** Once closed, the number may stand for anything. */
function isTerminal(handle: number): boolean {
  try {
    return readlinkSync(`/proc/self/fd/${handle}`).endsWith('/ptmx')
  } catch {
    return false
  }
}

function openTerminals(): number[] {
  for (const terminal of terminals) if (!isTerminal(terminal)) terminals.delete(terminal)
  return [...terminals]
}

/**
 * What a library that starts programs by itself is to start in place of one: it becomes that
 * program once the terminals that are open here are closed to it.
 */
export function withoutTerminals(program: string): { file: string; args: string[] } {
  const closed = openTerminals().map((terminal) => `${terminal}>&-`)
  if (closed.length === 0 || !existsSync(BASH)) return { file: program, args: [] }
  // Privileged, it reads no file of the user's before.
  return { file: BASH, args: ['-p', '-c', `exec "$0" ${closed.join(' ')}`, program] }
}

/** Node's own, save that the child gets nothing in place of the terminals that are open here. */
export function spawn(file: string, args: string[], options: SpawnOptions): ChildProcess {
  const { stdio = 'pipe' } = options
  const handles = Array.isArray(stdio) ? [...stdio] : [stdio, stdio, stdio]
  for (const terminal of openTerminals()) {
    while (handles.length <= terminal) handles.push('ignore')
    nothing ??= openSync('/dev/null', 'r+')
    handles[terminal] = nothing
  }
  return start(file, args, { ...options, stdio: handles })
}
