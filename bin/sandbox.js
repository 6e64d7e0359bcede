import { spawnSync } from 'node:child_process'
import { existsSync, realpathSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

const SETUID = 0o4000
const HELPERS = ['chrome-sandbox', 'msedge-sandbox']

function isSetuidHelper(path) {
  const file = statSync(path, { throwIfNoEntry: false })
  return file?.uid === 0 && (file.mode & SETUID) !== 0
}

/** A snap and a setuid helper make a sandbox where nobody else may. */
function hasOwnSandbox(shell) {
  // The command is often a link into the program's folder.
  const program = existsSync(shell) ? realpathSync(shell) : shell
  if (basename(program) === 'snap') return true
  return HELPERS.some((name) => isSetuidHelper(join(dirname(program), name)))
}

/** On Linux the shell's process sandbox needs a user other than root, and user namespaces or rights of its own. */
export function canSandbox(shell) {
  if (process.platform !== 'linux') return true
  if (process.getuid() === 0) return false
  if (hasOwnSandbox(shell)) return true
  const probe = spawnSync('unshare', ['--user', '--map-root-user', 'true'], { timeout: 5000 })
  // Without the probing tool nobody can say; the sandbox stays on.
  return probe.error?.code === 'ENOENT' || probe.status === 0
}
