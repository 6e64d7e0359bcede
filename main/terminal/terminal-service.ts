import { setTimeout as sleep } from 'node:timers/promises'
import type { IPty } from '@lydell/node-pty'
import type { TerminalSize, TerminalStartInfo } from '../../shared/types/files'
import { endsWithApp } from '../base/lifetime'
import { processExists } from '../base/processes'
import { hideFromChildren, withoutTerminals } from '../base/spawn'
import { typeInto } from './input'
import { readBeforeClose } from './last-output'
import { OutputFlow } from './output-flow'
import { buildTerminalEnv, getCwd, getShell, TERMINAL_TYPE } from './terminal-environment'

/** A shell passes the hang-up on to its jobs first; killed at once, it would leave them behind. */
const HANG_UP_MS = 1000
/** The library first looks up all that runs in the terminal, and tells of the end a second late. */
const WINDOWS_END_MS = 4000

export type TerminalOptions = Required<TerminalSize> & { cwd?: string }

type ExitListener = (exitCode: number, signal?: number) => void

interface LiveShell {
  pty: IPty
  flow: OutputFlow
  type: (text: string) => void
  /** Settles once it has ended, however that came. */
  exited: Promise<void>
  silence: () => void
}

/** One shell in a pseudo-terminal, started once. */
export class TerminalService {
  private live: LiveShell | undefined
  private isStopped = false

  async start(
    { cols, rows, cwd }: TerminalOptions,
    onData: (data: string) => void,
    onExit: ExitListener,
  ): Promise<TerminalStartInfo> {
    const [{ spawn }, shell, folder] = await Promise.all([
      import('@lydell/node-pty'),
      getShell(),
      getCwd(cwd),
    ])
    if (this.isStopped) throw new Error('The terminal was closed')
    const { file, args } = withoutTerminals(shell)
    const pty = spawn(file, args, {
      name: TERMINAL_TYPE,
      cols,
      rows,
      cwd: folder,
      env: buildTerminalEnv(),
    })
    hideFromChildren((pty as unknown as { fd: number }).fd)
    this.follow(pty, onData, onExit)
    return { pid: pty.pid, shell, cwd: folder }
  }

  private follow(pty: IPty, onData: (data: string) => void, onExit: ExitListener): void {
    const flow = new OutputFlow(pty, onData)
    const output = pty.onData((data) => flow.push(data))
    let isSilent = false
    const stopReading = readBeforeClose(pty, (data) => flow.push(data))
    const takeBack = endsWithApp(`shell ${pty.pid}`, () => end(live))
    const exited = new Promise<void>((resolve) => {
      pty.onExit(({ exitCode, signal }) => {
        takeBack()
        resolve()
        if (isSilent) return
        flow.flush()
        this.live = undefined
        onExit(exitCode, signal || undefined)
      })
    })
    const silence = () => {
      isSilent = true
      stopReading()
      output.dispose()
      flow.close()
    }
    const live: LiveShell = { pty, flow, type: typeInto(pty), exited, silence }
    this.live = live
  }

  write(data: string): void {
    this.live?.flow.hurry()
    this.live?.type(data)
  }

  resize(cols: number, rows: number): void {
    try {
      this.live?.pty.resize(cols, rows)
    } catch {
      // The shell has ended, and we are about to hear of it.
    }
  }

  /** The page has drawn that many characters. */
  acknowledge(length: number): void {
    this.live?.flow.acknowledge(length)
  }

  resetFlow(): void {
    this.live?.flow.reset()
  }

  /** Settles once the shell has ended, or won't. Of that nobody else is told. */
  async stop(): Promise<void> {
    this.isStopped = true
    const { live } = this
    this.live = undefined
    if (live) await end(live)
  }
}

/** Jobs that were started to outlive their shell do. */
async function end({ pty, exited, silence }: LiveShell): Promise<void> {
  silence()
  // First the signal: a shell that finds its terminal closed may leave without telling its jobs.
  pty.kill()
  if (process.platform === 'win32') {
    const deadline = performance.now() + WINDOWS_END_MS
    while (processExists(pty.pid) && performance.now() < deadline) await sleep(50)
    return
  }
  const isStubborn = () => Promise.race([exited, sleep(HANG_UP_MS, true, { ref: false })])
  if (!(await isStubborn())) return
  pty.kill('SIGKILL')
  // Even so, a drive that doesn't answer can hold it.
  await isStubborn()
}
