import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { ROOT } from './root'

export const FETCH_AGAIN = '--fetch-electron'

const PACKAGE = join(ROOT, 'node_modules', 'electron')
/** Holds the reason of the last failure. */
const FAILURE = join(ROOT, 'node_modules', '.cache', 'electron-not-fetched')
const STALL_MS = 60_000
const RETRY_AFTER_MS = 24 * 60 * 60 * 1000

function installed(): string | undefined {
  const record = join(PACKAGE, 'path.txt')
  if (!existsSync(record)) return undefined
  const path = join(PACKAGE, 'dist', readFileSync(record, 'utf8'))
  return existsSync(path) ? path : undefined
}

function bytesIn(folder: string): number {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' }).reduce(
      (sum, name) => sum + statSync(join(folder, name)).size,
      0,
    )
  } catch {
    // Not there yet, or just being moved.
    return 0
  }
}

/** The installer uses a proxy only when told to, and doesn't know npm's setting. */
export function proxyVariables(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const own = env.https_proxy || env.HTTPS_PROXY || env.http_proxy || env.HTTP_PROXY
  const proxy = own || env.npm_config_https_proxy || env.npm_config_proxy
  return proxy ? { ELECTRON_GET_USE_PROXY: 'true', HTTPS_PROXY: proxy } : {}
}

/** Runs the package's installer for as long as its files grow. Answers why it failed, if it did. */
export async function runInstaller(
  packageDir: string,
  onProgress: (downloadedBytes: number) => void,
  stallMs = STALL_MS,
): Promise<string | undefined> {
  // The installer reports no progress, but downloads into the temporary folder.
  const folder = mkdtempSync(join(tmpdir(), 'electron-'))
  const temporary = { TMPDIR: folder, TEMP: folder, TMP: folder }
  const child = spawn(process.execPath, [join(packageDir, 'install.js')], {
    env: { ...process.env, ...proxyVariables(process.env), ...temporary },
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  let errors = ''
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    errors += text
  })
  let bytes = 0
  let changedAt = Date.now()
  const watch = setInterval(
    () => {
      const downloaded = bytesIn(folder)
      const all = downloaded + bytesIn(join(packageDir, 'dist'))
      if (all !== bytes) {
        bytes = all
        changedAt = Date.now()
        if (downloaded > 0) onProgress(downloaded)
      } else if (Date.now() - changedAt > stallMs) child.kill('SIGKILL')
    },
    Math.min(1000, stallMs / 10),
  )
  const tidy = () => {
    clearInterval(watch)
    child.kill('SIGKILL')
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
  process.once('exit', tidy)
  const [code] = await once(child, 'close')
  const hasStalled = child.killed
  process.off('exit', tidy)
  tidy()
  if (code === 0) return undefined
  if (hasStalled) return 'the download stalled'
  return /^\w*Error\b.*?: (.+)/m.exec(errors)?.[1] ?? 'its installer failed'
}

async function fetchBinary(): Promise<string | undefined> {
  console.log("Fetching Electron's binary …")
  const { isTTY } = process.stdout
  const failure = await runInstaller(PACKAGE, (bytes) =>
    process.stdout.write(`${Math.round(bytes / 1e6)} MB${isTTY ? '\r' : '\n'}`),
  )
  mkdirSync(dirname(FAILURE), { recursive: true })
  if (failure) writeFileSync(FAILURE, failure)
  else rmSync(FAILURE, { force: true })
  return failure
}

function recentFailure(): string | undefined {
  const failedAt = statSync(FAILURE, { throwIfNoEntry: false })?.mtimeMs ?? 0
  return Date.now() - failedAt < RETRY_AFTER_MS ? readFileSync(FAILURE, 'utf8') : undefined
}

/** Electron's own program, fetched when it is missing; none where it can't be had. */
export async function electronBinary(isAskedFor: boolean): Promise<string | undefined> {
  const found = installed()
  if (found || process.env.ELECTRON_SKIP_BINARY_DOWNLOAD) return found
  const failure = (isAskedFor ? undefined : recentFailure()) ?? (await fetchBinary())
  if (failure) {
    console.log(
      `Chromium stands in, since Electron could not be fetched (${failure}). "npm start -- ${FETCH_AGAIN}" tries again.`,
    )
  }
  return installed()
}
