import type { ChildProcess } from 'node:child_process'
import { runProcess } from '../../base/run-process'
import { guardGroup } from './orphan-guard'

const LISTING_TIMEOUT_MS = 2_000
const FIRST_LOOK_MS = 250
const SLOWEST_LOOK_MS = 10_000

export interface ProcessEntry {
  pid: number
  parent: number
  group: number
}

let nextListing: Promise<ProcessEntry[]> | undefined

/** Calls made at the same moment share one listing, taken after the last of them. */
export function listProcesses(): Promise<ProcessEntry[]> {
  nextListing ??= Promise.resolve().then(async () => {
    nextListing = undefined
    if (process.platform === 'win32') return []
    // Must also run during the quit, which uses it to find the agents' children.
    const options = { timeoutMs: LISTING_TIMEOUT_MS, outlivesApp: true }
    const listing = await runProcess('ps', ['-eo', 'pid=,ppid=,pgid='], options).catch(() => null)
    if (listing?.code !== 0) return []
    return listing.stdout.split('\n').flatMap((line) => {
      const [pid = 0, parent = 0, group = 0] = line.trim().split(/\s+/).map(Number)
      return pid > 0 && group > 0 ? [{ pid, parent, group }] : []
    })
  })
  return nextListing
}

/** Every process that descends from one of `roots`, parents before their children. */
export function descendantsIn(processes: ProcessEntry[], roots: number[]): number[] {
  const childrenOf = new Map<number, number[]>()
  for (const { pid, parent } of processes) {
    const siblings = childrenOf.get(parent)
    if (siblings) siblings.push(pid)
    else childrenOf.set(parent, [pid])
  }
  const seen = new Set(roots)
  // The set grows while it is walked, which makes the walk breadth first.
  for (const pid of seen) for (const child of childrenOf.get(pid) ?? []) seen.add(child)
  return [...seen].slice(new Set(roots).size)
}

interface Followed {
  /** By group id: the function that cancels its orphan guard. */
  groups: Map<number, () => void>
  delay: number
  timer?: NodeJS.Timeout
}

const followed = new WeakMap<ChildProcess, Followed>()

/**
 * Records the process groups of a child's descendants: after their parent exits they can't be
 * traced.
 */
export function followGroups(root: ChildProcess): void {
  const { pid } = root
  if (process.platform === 'win32' || pid === undefined) return
  followed.set(root, { groups: new Map([[pid, guardGroup(pid)]]), delay: 0 })
  expectChildren(root)
}

/**
 * Polls for new descendants with growing intervals. Call it when the child may have spawned one.
 */
export function expectChildren(root: ChildProcess): void {
  const state = followed.get(root)
  if (!state) return
  state.delay = FIRST_LOOK_MS
  lookLater(root, state)
}

function lookLater(root: ChildProcess, state: Followed): void {
  clearTimeout(state.timer)
  state.timer = setTimeout(() => void look(root, state), state.delay).unref()
}

async function look(root: ChildProcess, state: Followed): Promise<void> {
  const processes = await listProcesses()
  if (!isFollowed(root, state)) return
  const { groups } = state
  const descendants = new Set(descendantsIn(processes, [root.pid!]))
  for (const { pid, group } of processes) {
    if (descendants.has(pid) && !groups.has(group)) groups.set(group, guardGroup(group))
  }
  const living = new Set(processes.map(({ group }) => group))
  for (const [group, release] of groups) {
    if (processes.length === 0 || living.has(group)) continue
    release()
    groups.delete(group)
  }
  state.delay = Math.min(state.delay * 2, SLOWEST_LOOK_MS)
  // Stop polling when there are no other groups; the next tool call starts it again.
  if (state.delay < SLOWEST_LOOK_MS || groups.size > 1) lookLater(root, state)
}

const isFollowed = (root: ChildProcess, state: Followed) =>
  followed.get(root) === state && root.exitCode === null && root.signalCode === null

export const groupsOf = (root: ChildProcess): number[] => [
  ...(followed.get(root)?.groups.keys() ?? []),
]

/** Call once all these groups have ended, since the system may reuse their ids. */
export function forgetGroups(root: ChildProcess): void {
  const state = followed.get(root)
  if (!state) return
  clearTimeout(state.timer)
  followed.delete(root)
  for (const release of state.groups.values()) release()
}
