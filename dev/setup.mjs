// Runs before every command, so it uses nothing but Node and is quick when all is there.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { findChromium, findOnPath, NO_CHROMIUM } from '../shell/find-chromium.js'

const root = fileURLToPath(new URL('..', import.meta.url))
const wantedPackages = join(root, 'package-lock.json')
const installedPackages = join(root, 'node_modules', '.package-lock.json')
const stamp = join(root, 'node_modules', '.setup-lock')
const systemStamp = join(root, 'node_modules', '.setup-system')

const installation = [
  'ci',
  // NODE_ENV=production and npm's own settings may leave these out, and nothing runs without them.
  ...['--include=dev', '--include=optional'],
  // Only what fetches Electron wants a newer Node, and the application does without.
  '--engine-strict=false',
  ...['--no-audit', '--no-fund', '--loglevel=error'],
]

function run(command, args, env = {}) {
  console.log(`> ${command} ${args.join(' ')}`)
  const { status } = spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
    env: { ...process.env, ...env },
  })
  return status === 0
}

/** What is wanted, how it is installed and what npm says is there: each may change by itself. */
function fingerprint() {
  const hash = createHash('sha256').update(`${installation}`)
  for (const file of [wantedPackages, installedPackages]) hash.update(readFileSync(file))
  return hash.digest('hex')
}

/** npm writes this record at the very end. Without a network, npm 10 gives up but reports success. */
const hasPackages = () => existsSync(installedPackages)

function installPackages() {
  if (hasPackages() && existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint()) return
  // Packages put in by hand count too: npm's own record is then newer than the lock file's.
  if (!isComplete() && !(run('npm', installation) && hasPackages())) process.exit(1)
  writeFileSync(stamp, fingerprint())
}

/** Whether what is installed is what the lock file names. */
function isComplete() {
  if (!hasPackages()) return false
  const read = (path) => JSON.parse(readFileSync(path, 'utf8')).packages
  const installed = read(installedPackages)
  // Of the optional ones each system has its own, but none does without.
  if (!Object.values(installed).some(({ optional }) => optional)) return false
  return Object.entries(read(wantedPackages)).every(
    ([path, { version, optional }]) =>
      path === '' || optional || installed[path]?.version === version,
  )
}

/** Tests and, without Electron's binary, the window need Chromium; a machine without a screen a virtual one. */
function installBrowser() {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  const missing = [
    !findChromium() && 'chromium',
    !DISPLAY && !WAYLAND_DISPLAY && !findOnPath('Xvfb') && 'xvfb',
    !existsSync('/usr/share/fonts') && 'fonts-dejavu-core',
  ].filter(Boolean)
  const wanted = missing.join(' ')
  const asked = existsSync(systemStamp) ? readFileSync(systemStamp, 'utf8') : ''
  if (wanted === asked || process.getuid() !== 0 || !findOnPath('apt-get')) return
  const env = { DEBIAN_FRONTEND: 'noninteractive' }
  const install = ['install', '-y', '-qq', '--no-install-recommends', ...missing]
  const isDone = run('apt-get', ['update', '-qq'], env) && run('apt-get', install, env)
  // What can't be had today is not asked for at every start; Chromium is.
  if (!isDone && findChromium()) writeFileSync(systemStamp, wanted)
}

installPackages()
if (process.platform === 'linux') installBrowser()
// Electron may do for a start, which sees to that itself.
if (!/^pre(start|dev)$/.test(process.env.npm_lifecycle_event ?? '') && !findChromium()) {
  console.error(NO_CHROMIUM)
  process.exit(1)
}
