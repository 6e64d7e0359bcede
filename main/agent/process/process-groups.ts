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

/** Agents that ask at one moment share a listing; it is made after all of them asked. */
export function listProcesses(): Promise<ProcessEntry[]> {
  nextListing ??= Promise.resolve().then(async () => {
    nextListing = undefined
    if (process.platform === 'win32') return []
    // The quit needs it to find what the agents have started.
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
  /** How to take the guard off each group. */
  groups: Map<number, () => void>
  delay: number
  timer?: NodeJS.Timeout
}

const followed = new WeakMap<ChildProcess, Followed>()

/**
 * Remembers the groups that a child's descendants make. Once their parent has ended, nothing
 * else tells whose they were.
 */
export function followGroups(root: ChildProcess): void {
  const { pid } = root
  if (process.platform === 'win32' || pid === undefined) return
  followed.set(root, { groups: new Map([[pid, guardGroup(pid)]]), delay: 0 })
  expectChildren(root)
}

/** Looks soon, then ever more seldom. To be called when the child may have started something. */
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
  // With nothing to follow, the next tool call wakes us.
  if (state.delay < SLOWEST_LOOK_MS || groups.size > 1) lookLater(root, state)
}

const isFollowed = (root: ChildProcess, state: Followed) =>
  followed.get(root) === state && root.exitCode === null && root.signalCode === null

export const groupsOf = (root: ChildProcess): number[] => [
  ...(followed.get(root)?.groups.keys() ?? []),
]

/** For when none of them is left: the system may give their ids to others. */
export function forgetGroups(root: ChildProcess): void {
  const state = followed.get(root)
  if (!state) return
  clearTimeout(state.timer)
  followed.delete(root)
  for (const release of state.groups.values()) release()
}
