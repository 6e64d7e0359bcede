import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { canSandbox } from '../bin/sandbox.js'
import { buildApplication, ROOT, watchApplication } from './build'
import { startDevServer } from './dev-server'
import { electronBinary } from './electron-binary'
import { findScreen } from './virtual-display'

const args = process.argv.slice(2)
const isDev = args.includes('--dev')
const folder = args.find((arg) => !arg.startsWith('-'))
if (folder && !existsSync(folder)) {
  console.error(`Error: Path does not exist: ${resolve(folder)}`)
  process.exit(1)
}

const STAND_IN = join(ROOT, 'dist', 'node_modules', 'electron', 'run.js')

const electron = electronBinary()
const [command, ...switches] = electron
  ? [electron, ...(canSandbox(electron) ? [] : ['--no-sandbox'])]
  : [process.execPath, STAND_IN]
const screen = await findScreen()
const devServer = isDev ? await startDevServer() : undefined
const env = {
  ...process.env,
  ...screen.env,
  ...(folder && { VELL_DESKTOP_WORKSPACE: resolve(folder) }),
  ...(devServer && { VELL_DESKTOP_DEV_SERVER_URL: devServer.url }),
}

let running: ChildProcess | undefined
let isEnding = false

function start(): void {
  // The channel closes with us, however we end, and the stand-in takes that as the end.
  running = spawn(command, [...switches, ROOT], {
    env,
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  })
  const child = running
  child.once('exit', (code) => {
    if (child === running) void end(code ?? 1)
  })
}

async function restart(): Promise<void> {
  const old = running
  running = undefined
  if (old && old.exitCode === null) {
    const exit = once(old, 'exit')
    old.kill()
    await exit
  }
  if (!isEnding) start()
}

async function end(code: number): Promise<void> {
  isEnding = true
  screen.close()
  await devServer?.server.close()
  process.exit(code)
}

function stop(): void {
  if (!running || isEnding) process.exit(0)
  isEnding = true
  running.kill()
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, stop)
process.on('disconnect', stop)

if (isDev) await watchApplication(() => void restart())
else {
  await buildApplication()
  start()
}
console.log(electron ? 'Vell-Corvane runs in Electron.' : 'Vell-Corvane runs over Chromium.')
if (screen.note) console.log(screen.note)
