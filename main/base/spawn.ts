import { type ChildProcess, type SpawnOptions, spawn as start } from 'node:child_process'
import { openSync, readlinkSync } from 'node:fs'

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

/** Node's own, save that the child gets nothing in place of the terminals that are open here. */
export function spawn(file: string, args: string[], options: SpawnOptions): ChildProcess {
  const { stdio = 'pipe' } = options
  const handles = Array.isArray(stdio) ? [...stdio] : [stdio, stdio, stdio]
  for (const terminal of terminals) {
    if (!isTerminal(terminal)) {
      terminals.delete(terminal)
      continue
    }
    while (handles.length <= terminal) handles.push('ignore')
    nothing ??= openSync('/dev/null', 'r+')
    handles[terminal] = nothing
  }
  return start(file, args, { ...options, stdio: handles })
}
