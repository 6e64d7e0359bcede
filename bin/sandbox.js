import { spawnSync } from 'node:child_process'
import { statSync } from 'node:fs'
import { dirname, join } from 'node:path'

const SETUID = 0o4000

function hasSetuidHelper(shell) {
  const helper = statSync(join(dirname(shell), 'chrome-sandbox'), { throwIfNoEntry: false })
  return helper?.uid === 0 && (helper.mode & SETUID) !== 0
}

/** On Linux the shell's process sandbox needs a user other than root, and user namespaces or a helper. */
export function canSandbox(shell) {
  if (process.platform !== 'linux') return true
  if (process.getuid() === 0) return false
  if (hasSetuidHelper(shell)) return true
  const probe = spawnSync('unshare', ['--user', '--map-root-user', 'true'], { timeout: 5000 })
  // Without the probing tool nobody can say; the sandbox stays on.
  return probe.error?.code === 'ENOENT' || probe.status === 0
}
