import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { hasDisplay } from '../shell/chromium'

/** How long it waits for a next window, since hot reload closes one before it opens another. */
const SECONDS_WITHOUT_WINDOW = '10'

/** A screen that nobody sees, for a machine without one. It ends after its last window. */
async function startVirtualDisplay(): Promise<{ display: string; process: ChildProcess } | null> {
  const screen = ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp']
  const child = spawn('Xvfb', [...screen, '-terminate', SECONDS_WITHOUT_WINDOW], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    // Ctrl+C must not take the screen away from windows that are still closing.
    detached: true,
  })
  const failed = once(child, 'error').then(() => null)
  const number = once(child.stdio[3] as Readable, 'data').then(([data]) => String(data).trim())
  const display = await Promise.race([number, failed, once(child, 'exit').then(() => null)])
  return display ? { display: `:${display}`, process: child } : null
}

export interface Screen {
  env: NodeJS.ProcessEnv
  /** What to tell the person at the terminal; nothing where there is a real screen. */
  note?: string
  close(): void
}

export async function findScreen(): Promise<Screen> {
  if (hasDisplay()) return { env: {}, close() {} }
  const hint = '"npm run shot -- OUT.png" takes a picture of the application.'
  const virtual = await startVirtualDisplay()
  if (!virtual)
    return { env: {}, note: `No display here: the window is invisible. ${hint}`, close() {} }
  return {
    env: { DISPLAY: virtual.display },
    note: `No display here: the window is on the virtual screen ${virtual.display}. ${hint}`,
    close: () => virtual.process.kill(),
  }
}
