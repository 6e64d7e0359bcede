/*
 * Starts real shells with long-sleeping children and checks that ending a tree reaches its members
 * inside and outside the root's group. Tests that call family() get the pids in a fixed order;
 * terminateTree then asks the tree to end, and killRemainingTrees kills what stays. The Windows
 * test puts a script in place of taskkill and lets endAll wait for it.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { gone, isAlive } from '../../../test/processes'
import { imitateWindows } from '../../../test/windows'
import { endAll } from '../../base/lifetime'
import { descendantsIn, followGroups, groupsOf, listProcesses } from './process-groups'
import { killRemainingTrees, terminateTree } from './process-tree'

const roots: ChildProcess[] = []

// A negative pid signals the whole group, and kill throws if that group is already gone.
afterEach(() => {
  for (const { pid } of roots.splice(0)) {
    try {
      process.kill(-pid!, 'SIGKILL')
    } catch {}
  }
})

/** A shell that starts one process in its group and one in a group of its own. */
async function family(trap = ''): Promise<{ root: ChildProcess; pids: number[] }> {
  // The echo of $! runs before setsid starts, so the order is root, group mate, leader of the
  // other group. exec keeps the printed id, wait keeps the root alive, and both children inherit
  // an ignored TERM.
  const code = `${trap} sleep 600 & echo $!; setsid sh -c 'echo $$; exec sleep 600' & wait`
  const root = spawn('sh', ['-c', code], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  roots.push(root)
  const pids = [root.pid!]
  for await (const line of createInterface(root.stdout!)) {
    // push returns the new length: 3 is the root plus two children. The sleepers hold the pipe
    // open, so the loop would not end by itself.
    if (pids.push(Number(line)) === 3) break
  }
  return { root, pids }
}

test('lists what descends from a process', async () => {
  const { root, pids } = await family()
  const descendants = async () => descendantsIn(await listProcesses(), [root.pid!])
  expect((await descendants()).sort()).toEqual(pids.slice(1).sort())
  terminateTree(root)
  for (const pid of pids) await gone(pid)
  expect(await descendants()).toEqual([])
})

test('what ignores SIGTERM is killed at the quit, whatever group it is in', async () => {
  const { root, pids } = await family("trap '' TERM;")
  terminateTree(root)
  const patient = killRemainingTrees(300)
  expect(pids.every((pid) => isAlive(pid))).toBe(true)
  await patient
  for (const pid of pids) await gone(pid)
})

test('a quit without patience kills at once', async () => {
  const { root } = await family("trap '' TERM;")
  const exit = once(root, 'exit')
  terminateTree(root)
  await killRemainingTrees(0)
  expect(await exit).toEqual([null, 'SIGKILL'])
})

test('a child that crashes leaves nobody behind, whatever group it is in', async () => {
  const { root, pids } = await family()
  followGroups(root)
  // The first look comes 250 ms after followGroups, hence the retry. pids[1] adds no entry, since
  // it shares the root's group.
  await eventually(() => expect(groupsOf(root)).toEqual([root.pid, pids[2]]))
  const exit = once(root, 'exit')
  process.kill(root.pid!, 'SIGKILL')
  await exit
  expect(isAlive(pids[2]!)).toBe(true)
  terminateTree(root)
  for (const pid of pids) await gone(pid)
})

test('what an ended child left in its group ends too', async () => {
  const root = spawn('sh', ['-c', 'sleep 600 & echo $!'], { detached: true, stdio: 'pipe' })
  roots.push(root)
  const [line] = await Promise.all([once(root.stdout, 'data'), once(root, 'exit')])
  const left = Number(line)
  expect(isAlive(left)).toBe(true)
  // followGroups was not called and the sleeper has lost its parent, so only the signal to the
  // root's group can reach it.
  terminateTree(root)
  await gone(left)
})

test('on Windows, only the id of a living child is killed, and the quit waits for that', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'taskkill-'))
  const log = join(folder, 'log')
  // The arguments are /pid ID /t /f, so $2 is the id. The delay before the log line shows whether
  // endAll really waits.
  const script = `#!/bin/sh\nsleep 0.3\necho "$@" >>'${log}'\nkill -9 "$2"\n`
  writeFileSync(join(folder, 'taskkill'), script, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const ended = spawn('true')
  await once(ended, 'exit')
  const living = spawn('sleep', ['600'])
  imitateWindows()
  for (const child of [ended, living]) terminateTree(child)
  await endAll()
  expect(readFileSync(log, 'utf8')).toBe(`/pid ${living.pid} /t /f\n`)
  await gone(living.pid!)
})
