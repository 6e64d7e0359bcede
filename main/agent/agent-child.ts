import { type ChildProcess, spawn } from 'node:child_process'
import { StringDecoder } from 'node:string_decoder'
import type { VellStartOptions } from '../../shared/types/agent'
import { buildVellChildEnv } from './child-temp'
import type { VellCli } from './cli'
import { toSpawnCommand } from './cmd-quoting'
import { buildVellArgs, buildVellInvocation } from './invocation'
import { followGroups } from './process-groups'
import { hasExited, terminateTree } from './process-tree'
import { buildVellRunEnv } from './run-environment'

/** How long the pipes of an ended child may stay open before its exit is reported anyway. */
const DRAIN_TIMEOUT_MS = 500

/** Starts an agent at the head of a process group of its own. */
export function spawnAgent(cli: VellCli, options: VellStartOptions): ChildProcess {
  const invocation = buildVellInvocation(cli, buildVellArgs(options))
  const { file, args, windowsVerbatimArguments } = toSpawnCommand(cli.needsShell, invocation)
  console.log('[Vell] Spawning with cwd:', options.cwd ?? process.cwd())
  console.log('[Vell] Spawn argv     :', [file, ...args])
  const base = { ...process.env, ...buildVellChildEnv(), ...options.env }
  const child = spawn(file, args, {
    cwd: options.cwd || undefined,
    env: buildVellRunEnv(cli.needsShell, base, cli.appAsNode),
    // On Windows a new group would open a console window.
    detached: process.platform !== 'win32',
    windowsHide: true,
    windowsVerbatimArguments,
  })
  followGroups(child)
  // One that crashes leaves others behind.
  if (process.platform !== 'win32') child.once('exit', () => terminateTree(child))
  return child
}

export interface ChildListeners {
  onOutput(chunk: Buffer): void
  onOutputEnd(): void
  onErrorText(text: string): void
  onSpawnError(error: Error): void
  /** Comes after all that the child wrote. */
  onExit(code: number | null, signal: NodeJS.Signals | null): void
}

/** Follows a child until the returned function is called; from then on nothing of it is heard. */
export function followChild(child: ChildProcess, listeners: ChildListeners): () => void {
  const decoder = new StringDecoder('utf8')
  const reportErrorText = (text: string) => {
    if (text) listeners.onErrorText(text)
  }
  const onErrorData = (chunk: Buffer) => reportErrorText(decoder.write(chunk))
  const onErrorEnd = () => reportErrorText(decoder.end())

  let drain: NodeJS.Timeout | undefined
  const onExit = (code: number | null, signal: NodeJS.Signals | null) => {
    let last: NodeJS.Immediate | undefined
    const report = () => {
      clearTimeout(drain)
      clearImmediate(last)
      child.off('close', report)
      listeners.onExit(code, signal)
    }
    child.once('close', report)
    // A process that the child left behind may hold its pipes open.
    // After a pause of ours, what the child wrote is read before its exit is told.
    drain = setTimeout(() => {
      last = setImmediate(report)
    }, DRAIN_TIMEOUT_MS)
    cancelExit = () => {
      clearTimeout(drain)
      clearImmediate(last)
      child.off('close', report)
    }
  }
  let cancelExit = () => {}

  child.stdout?.on('data', listeners.onOutput).on('end', listeners.onOutputEnd)
  child.stderr?.on('data', onErrorData).on('end', onErrorEnd)
  child.once('error', listeners.onSpawnError).once('exit', onExit)
  // A late failure of a child that is going or gone concerns nobody.
  child.on('error', () => {})
  child.stdin?.on('error', () => {})

  return () => {
    cancelExit()
    child.off('error', listeners.onSpawnError).off('exit', onExit)
    // What the child still writes is read and dropped, so that it can't block on a full pipe.
    child.stdout?.off('data', listeners.onOutput).off('end', listeners.onOutputEnd).resume()
    child.stderr?.off('data', onErrorData).off('end', onErrorEnd).resume()
  }
}

/** Completes at the child's exit, or when the time is up. */
export function waitForExit(child: ChildProcess, timeoutMs: number): Promise<void> {
  if (child.pid === undefined || hasExited(child)) return Promise.resolve()
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer)
      child.off('exit', finish)
      resolve()
    }
    const timer = setTimeout(finish, timeoutMs)
    child.once('exit', finish)
  })
}
