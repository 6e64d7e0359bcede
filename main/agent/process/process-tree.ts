import type { ChildProcess } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { hasExited, killWindowsTree, processExists, sendSignal } from '../../base/processes'
import { descendantsIn, forgetGroups, groupsOf, listProcesses } from './process-groups'

export const FORCE_KILL_TIMEOUT_MS = 3_000

interface DyingTree {
  root: ChildProcess
  descendants: number[]
  /** Resolves once every process of the tree was signalled. */
  asked: Promise<void>
  timer: NodeJS.Timeout
  killed?: Promise<void>
}

/** Trees that were asked to end and have not been killed yet. */
const dyingTrees = new Set<DyingTree>()
const endedRoots = new WeakSet<ChildProcess>()

/** Zombie processes don't count as running. */
function isRunning(pid: number): boolean {
  if (!processExists(pid)) return false
  if (process.platform !== 'linux') return true
  try {
    return !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

/** The child has exited but its id exists: an unrelated process has reused it. */
const lostItsId = (child: ChildProcess) => hasExited(child) && processExists(child.pid!)

/** The child leads a group of its own, which may outlive it. */
function signalGroup(child: ChildProcess, name: NodeJS.Signals): void {
  if (!lostItsId(child) && !sendSignal(-child.pid!, name)) child.kill(name)
}

/**
 * A child's descendants, including orphans in groups of their own. If the child's id was reused,
 * only those groups count.
 */
async function relativesOf(root: ChildProcess, ...more: number[]): Promise<number[]> {
  const processes = await listProcesses()
  const isLost = lostItsId(root)
  const groups = new Set(groupsOf(root).filter((group) => !isLost || group !== root.pid))
  const members = processes.filter(({ group }) => groups.has(group)).map(({ pid }) => pid)
  const heads = [...(isLost ? [] : [root.pid!]), ...members, ...more]
  const all = new Set([...members, ...descendantsIn(processes, heads)])
  all.delete(root.pid!)
  return [...all]
}

/**
 * Sends SIGTERM to a group leader and all its descendants, and SIGKILL to those left after a while.
 * Also call it for a child that has exited, to end its orphans.
 */
export function terminateTree(root: ChildProcess): void {
  if (root.pid === undefined) return
  if (process.platform === 'win32') {
    root.stdin?.end()
    killWindowsTree(root)
    return
  }
  if (endedRoots.has(root)) return
  endedRoots.add(root)

  const tree: DyingTree = {
    root,
    descendants: [],
    asked: Promise.resolve(),
    timer: setTimeout(() => void killTree(tree), FORCE_KILL_TIMEOUT_MS),
  }
  tree.asked = askToEnd(tree)
  dyingTrees.add(tree)
}

async function askToEnd(tree: DyingTree): Promise<void> {
  const { root } = tree
  // Listed while the root is still there: orphans no longer show whose they were.
  tree.descendants = await relativesOf(root)
  root.stdin?.end()
  signalGroup(root, 'SIGTERM')
  for (const descendant of tree.descendants) sendSignal(descendant, 'SIGTERM')
}

function survivors({ root, descendants }: DyingTree): number[] {
  const pids = hasExited(root) ? descendants : [root.pid!, ...descendants]
  return pids.filter(isRunning)
}

function killTree(tree: DyingTree): Promise<void> {
  clearTimeout(tree.timer)
  tree.killed ??= killSurvivors(tree).finally(() => {
    dyingTrees.delete(tree)
    forgetGroups(tree.root)
  })
  return tree.killed
}

async function killSurvivors(tree: DyingTree): Promise<void> {
  await tree.asked
  const stubborn = survivors(tree)
  // They may have started others since they were asked to end.
  const late = stubborn.length > 0 ? await relativesOf(tree.root, ...stubborn) : []
  signalGroup(tree.root, 'SIGKILL')
  for (const pid of [...stubborn, ...late]) sendSignal(pid, 'SIGKILL')
}

/**
 * For the application's quit: gives the agents that were asked to end until `withinMs` to
 * do so, then kills the rest.
 */
export async function killRemainingTrees(withinMs: number): Promise<void> {
  const deadline = Date.now() + withinMs
  while (Date.now() < deadline && [...dyingTrees].some((tree) => survivors(tree).length > 0)) {
    await sleep(20)
  }
  await Promise.all([...dyingTrees].map(killTree))
}
