import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, statSync } from 'node:fs'
import { newestBuild } from '../bin/builds.js'
import { ended } from '../bin/ended.js'
import { standInOf } from '../bin/find-application.js'
import { canSandbox } from '../bin/sandbox.js'
import { startApplication } from '../bin/start-application.js'
import { findChromium, NO_CHROMIUM } from '../shell/find-chromium.js'
import { electronBinary, FETCH_AGAIN } from './electron-binary'
import { buildIfChanged } from './fresh-build'
import { withoutNpmAdditions } from './npm-environment'
import { startPracticeSite } from './practice-site/site'
import { PRACTICE_SWITCHES, ROOT, typedPath } from './root'
import { findScreen } from './virtual-display'

const args = process.argv.slice(2)
const isDev = args.includes('--dev')
const typed = args.find((arg) => !arg.startsWith('-'))
const folder = typed && typedPath(typed)
if (folder && !statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
  console.error(`No folder: ${folder}`)
  process.exit(1)
}

let running: ChildProcess | undefined
/** It has been told to end, and nothing that is built meanwhile starts another one. */
let isEnding = false

/** The application may ask about unsaved work and stay, so each signal is handed on. */
function stop(signal?: NodeJS.Signals): void {
  if (!running) process.exit(0)
  isEnding = true
  // On Windows `kill` leaves no time for a quit, and the console tells the application itself.
  if (!signal || process.platform !== 'win32') running.kill()
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, stop)

/** Who started us and, where the system tells, who started that. */
function starters(): string {
  const { ppid } = process
  try {
    const [, above] = readFileSync(`/proc/${ppid}/stat`, 'utf8').split(') ').pop()!.split(' ')
    return `${ppid} ${above}`
  } catch {
    return `${ppid}`
  }
}

// The shell between npm and us hands no signal on, and outlives an npm that was killed.
const parent = starters()
const watch = setInterval(() => {
  if (starters() === parent) return
  clearInterval(watch)
  stop()
}, 300)
watch.unref()

// As it is now: a build changes it.
const userEnv = withoutNpmAdditions({ ...process.env })
const electron = await electronBinary(args.includes(FETCH_AGAIN))
if (!electron && !findChromium()) {
  console.error(NO_CHROMIUM)
  process.exit(1)
}

/** What is built anew at each change has a folder of its own too. */
async function application(): Promise<string> {
  if (isDev) return (await import('./new-build')).openBuild()
  await buildIfChanged()
  return newestBuild(ROOT)!
}

const appDir = await application()
const shell = electron
  ? [electron, ...(canSandbox(electron) ? [] : ['--no-sandbox'])]
  : [process.execPath, standInOf(appDir)]
const UPDATES_AFTER_MS = 2 * 60_000

async function practiceEnv(): Promise<Record<string, string>> {
  const { env, registry } = await startPracticeSite()
  // So that whoever installed a sample package sees an update come out.
  setTimeout(registry.releaseUpdates, UPDATES_AFTER_MS).unref()
  return env
}

const screen = await findScreen()
process.once('exit', screen.close)
const env = {
  ...(await userEnv),
  ...screen.env,
  ...(await practiceEnv()),
  ...(args.includes('--practice-council') &&
    (await (
      await import('./practice-council')
    ).practiceCouncilEnv(undefined, (await userEnv).PATH))),
  ...(folder && { VELL_DESKTOP_WORKSPACE: folder }),
}

function start(): void {
  running = startApplication([...shell, ...PRACTICE_SWITCHES], appDir, {
    env,
    // The channel closes with us, however we end, and the stand-in takes that as the end.
    stdio: electron ? 'inherit' : ['inherit', 'inherit', 'inherit', 'ipc'],
  })
  const child = running
  void ended(child).then((code) => {
    if (child === running) process.exit(code)
  })
}

async function restart(): Promise<void> {
  if (isEnding) return
  isEnding = true
  const old = running
  running = undefined
  if (old && old.exitCode === null) {
    const exit = once(old, 'exit')
    old.kill()
    await exit
  }
  start()
  isEnding = false
}

if (isDev) {
  const { startDevServer } = await import('./dev-server')
  Object.assign(env, { VELL_DESKTOP_DEV_SERVER_URL: await startDevServer() })
  const { watchApplication } = await import('./build')
  await watchApplication(appDir, () => void restart())
} else start()
console.log(electron ? 'Vell-Corvane runs in Electron.' : 'Vell-Corvane runs over Chromium.')
if (screen.note) console.log(screen.note)
// Loaded last: the application doesn't wait for the catalogues to be read here too.
const hint = await (await import('./language-hint')).languageHint()
if (hint) console.log(hint)
