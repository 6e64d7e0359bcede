import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { ROOT } from './root'

const PACKAGE = join(ROOT, 'node_modules', 'electron')
const FAILURE = join(ROOT, 'node_modules', '.cache', 'electron-not-fetched')
const FETCH_LIMIT_MS = 60_000
const RETRY_AFTER_MS = 24 * 60 * 60 * 1000

function installed(): string | undefined {
  const record = join(PACKAGE, 'path.txt')
  if (!existsSync(record)) return undefined
  const path = join(PACKAGE, 'dist', readFileSync(record, 'utf8'))
  return existsSync(path) ? path : undefined
}

const failedLately = () =>
  existsSync(FAILURE) && Date.now() - Number(readFileSync(FAILURE, 'utf8')) < RETRY_AFTER_MS

/** Electron's own program, fetched when it is missing; none where it can't be had. */
export function electronBinary(): string | undefined {
  const found = installed()
  if (found || process.env.ELECTRON_SKIP_BINARY_DOWNLOAD || failedLately()) return found
  console.log("Fetching Electron's binary …")
  spawnSync(process.execPath, [join(PACKAGE, 'install.js')], {
    stdio: 'ignore',
    timeout: FETCH_LIMIT_MS,
    killSignal: 'SIGKILL',
  })
  const fetched = installed()
  mkdirSync(dirname(FAILURE), { recursive: true })
  if (fetched) rmSync(FAILURE, { force: true })
  else writeFileSync(FAILURE, String(Date.now()))
  return fetched
}
