import type { MenuItemConstructorOptions } from 'electron'

type Role = NonNullable<MenuItemConstructorOptions['role']>

const isMac = process.platform === 'darwin'

/**
 * The keys of standard items that we act on. Those of editing and zoom are missing on purpose:
 * the browser does both by itself when their keys reach it.
 */
const ACCELERATORS: Partial<Record<Role, string>> = {
  quit: 'CmdOrCtrl+Q',
  close: 'CmdOrCtrl+W',
  minimize: 'CmdOrCtrl+M',
  togglefullscreen: isMac ? 'Ctrl+Command+F' : 'F11',
}

export const standardAccelerator = (role?: Role): string | undefined => role && ACCELERATORS[role]

type Actions = Partial<Record<Role, () => void>>
let actions: Actions = {}

/** The windows and the application bring what their standard items do. */
export function provideRoles(provided: Actions): void {
  actions = provided
}

export const runRole = (role: Role): void => actions[role]?.()
