import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

const SHELL_PROGRAMS = {
  win32: 'electron.exe',
  darwin: 'Electron.app/Contents/MacOS/Electron',
}
const isWindows = process.platform === 'win32'

/** The desktop shell's program: our own dependency, else the one on the search path. */
export function findShell(root) {
  const modules = join(root, 'node_modules')
  const command = isWindows ? 'electron.exe' : 'electron'
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .filter(isAbsolute)
    .map((dir) => join(dir, command))
  return [
    join(modules, 'electron', 'dist', SHELL_PROGRAMS[process.platform] ?? 'electron'),
    join(modules, '.bin', command),
    ...onPath,
  ].find(existsSync)
}

/** The packed application, or the checkout itself once its main process is built. */
export function findApplication(root, mainEntry) {
  const packed = ['app.asar', 'app', 'resources/app.asar', 'resources/app']
  const found = packed.map((path) => join(root, path)).find(existsSync)
  return found ?? (existsSync(join(root, mainEntry)) ? root : undefined)
}
