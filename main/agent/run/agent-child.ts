import type { ChildProcess } from 'node:child_process'
import { StringDecoder } from 'node:string_decoder'
import type { VellStartOptions } from '../../../shared/types/agent'
import { afterOutput, hasExited } from '../../base/processes'
import { spawn } from '../../base/spawn'
import type { VellCli } from '../find/cli'
import { followGroups } from '../process/process-groups'
import { terminateTree } from '../process/process-tree'
import { buildVellChildEnv } from './child-temp'
import { buildVellArgs, vellCommand } from './invocation'

/** Starts an agent at the head of a process group of its own. */
export function spawnAgent(cli: VellCli, options: VellStartOptions): ChildProcess {
  const baseEnv = { ...process.env, ...buildVellChildEnv(), ...options.env }
  const { file, args, options: run } = vellCommand(cli, buildVellArgs(options), baseEnv)
  console.log('[Vell] Spawning with cwd:', options.cwd ?? process.cwd())
  console.log('[Vell] Spawn argv     :', [file, ...args])
  const child = spawn(file, args, {
    ...run,
    cwd: options.cwd || undefined,
    // On Windows a new group would open a console window.
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
  followGroups(child)
  // An agent that crashes leaves its children running.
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

/** Forwards a child's output and exit to the listeners until the returned function is called. */
export function followChild(child: ChildProcess, listeners: ChildListeners): () => void {
  const decoder = new StringDecoder('utf8')
  const reportErrorText = (text: string) => {
    if (text) listeners.onErrorText(text)
  }
  const onErrorData = (chunk: Buffer) => reportErrorText(decoder.write(chunk))
  const onErrorEnd = () => reportErrorText(decoder.end())

  let cancelExit = () => {}
  const onExit = (code: number | null, signal: NodeJS.Signals | null) => {
    cancelExit = afterOutput(child, () => listeners.onExit(code, signal))
  }

  child.stdout?.on('data', listeners.onOutput).on('end', listeners.onOutputEnd)
  child.stderr?.on('data', onErrorData).on('end', onErrorEnd)
  child.once('error', listeners.onSpawnError).once('exit', onExit)
  // Without a listener, a late error of a detached child would throw.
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
