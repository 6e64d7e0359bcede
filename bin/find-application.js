import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { newestBuild } from './builds.js'
import { canSandbox } from './sandbox.js'

const SHELL_PROGRAMS = {
  win32: 'electron.exe',
  darwin: 'Electron.app/Contents/MacOS/Electron',
}
const isWindows = process.platform === 'win32'

// npm's links to the shell only fetch its program, or fail after a long wait.
const isNpmLinkFolder = (dir) => dir.endsWith(join('node_modules', '.bin'))

/** The desktop shell's program: our own dependency, else the one on the search path. */
function findShellProgram(root) {
  const command = isWindows ? 'electron.exe' : 'electron'
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .filter((dir) => isAbsolute(dir) && !isNpmLinkFolder(dir))
    .map((dir) => join(dir, command))
  const program = SHELL_PROGRAMS[process.platform] ?? 'electron'
  return [join(root, 'node_modules', 'electron', 'dist', program), ...onPath].find(existsSync)
}

/** The command that runs an application: the shell, or where it can't be had its stand-in over Chromium. */
export function findShell(root) {
  const program = findShellProgram(root)
  if (program) return canSandbox(program) ? [program] : [program, '--no-sandbox']
  const standIn = standInOf(newestBuild(root) ?? root)
  return existsSync(standIn) ? [process.execPath, standIn] : undefined
}

/** The stand-in for the shell that is built with an application. */
export const standInOf = (application) =>
  join(application, 'dist', 'node_modules', 'electron', 'run.js')

/** The packed application, or the last build of a checkout. */
export function findApplication(root, mainEntry) {
  const packed = ['app.asar', 'app', 'resources/app.asar', 'resources/app']
  const found = packed.map((path) => join(root, path)).find(existsSync) ?? newestBuild(root)
  return found ?? (existsSync(join(root, mainEntry)) ? root : undefined)
}
