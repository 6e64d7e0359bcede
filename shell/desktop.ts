import { type SpawnOptions, spawn } from 'node:child_process'
import { closeSync, openSync, readdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { GlobalShortcut, Shell } from 'electron'

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['open'],
  // Unlike `start` it takes an address as one argument and reads nothing into it.
  win32: ['rundll32', 'url.dll,FileProtocolHandler'],
}

/** Among our handles are the user's terminals, which their library leaves inheritable. */
function startWithoutHandles(command: string, args: string[], options: SpawnOptions) {
  if (process.platform !== 'linux') return spawn(command, args, { ...options, stdio: 'ignore' })
  const nothing = openSync('/dev/null', 'r+')
  try {
    const last = Math.max(...readdirSync('/proc/self/fd').map(Number))
    return spawn(command, args, { ...options, stdio: Array(last + 1).fill(nothing) })
  } finally {
    closeSync(nothing)
  }
}

function open(target: string): Promise<void> {
  const [command, ...args] = OPENERS[process.platform] ?? ['xdg-open']
  return new Promise((resolve, reject) => {
    const child = startWithoutHandles(command!, [...args, target], { detached: true })
    child.once('error', reject)
    child.once('spawn', () => {
      child.unref()
      resolve()
    })
  })
}

export const shell = {
  openExternal: open,
  openPath: (path) =>
    open(path).then(
      () => '',
      (error: Error) => error.message,
    ),
  showItemInFolder(path) {
    open(pathToFileURL(dirname(path)).href).catch(() => {})
  },
} satisfies Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder'>

/** A browser can't listen to keys outside its windows, so every key is refused. */
export const globalShortcut = {
  register: () => false,
  isRegistered: () => false,
  unregister() {},
  unregisterAll() {},
} satisfies Pick<GlobalShortcut, 'register' | 'isRegistered' | 'unregister' | 'unregisterAll'>

/** A browser has no place in the system's tray. */
export class Tray {
  constructor() {
    throw new Error('This shell has no system tray')
  }
}
