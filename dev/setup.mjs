// Runs before every command, so it uses nothing but Node and is quick when all is there.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const stamp = join(root, 'node_modules', '.setup-lock')

const onPath = (name) =>
  (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, name), constants.X_OK)
      return true
    } catch {
      return false
    }
  })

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

function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  const installed = existsSync(stamp) ? readFileSync(stamp, 'utf8') : ''
  if (installed === lock) return
  // Packages put in by hand count too: npm's own record is then newer than the lock file's.
  if (!isComplete() && !run('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error']))
    process.exit(1)
  writeFileSync(stamp, lock)
}

/** Whether what is installed is what the lock file names. */
function isComplete() {
  const record = join(root, 'node_modules', '.package-lock.json')
  if (!existsSync(record)) return false
  const read = (path) => JSON.parse(readFileSync(path, 'utf8')).packages
  const installed = read(record)
  return Object.entries(read(join(root, 'package-lock.json'))).every(
    ([path, { version, optional }]) =>
      path === '' || optional || installed[path]?.version === version,
  )
}

/** Tests and, without Electron's binary, the window need Chromium; a machine without a screen a virtual one. */
function installBrowser() {
  if (process.platform !== 'linux') return
  const { CHROMIUM_PATH, DISPLAY, WAYLAND_DISPLAY } = process.env
  const hasBrowser =
    CHROMIUM_PATH ||
    ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'].some(onPath)
  const missing = [
    !hasBrowser && 'chromium',
    !DISPLAY && !WAYLAND_DISPLAY && !onPath('Xvfb') && 'xvfb',
    !existsSync('/usr/share/fonts') && 'fonts-dejavu-core',
    !existsSync('/usr/share/fonts/opentype/noto') && 'fonts-noto-cjk',
  ].filter(Boolean)
  if (missing.length === 0) return
  if (process.getuid() === 0 && onPath('apt-get')) {
    const env = { DEBIAN_FRONTEND: 'noninteractive' }
    const install = ['install', '-y', '-qq', '--no-install-recommends', ...missing]
    if (run('apt-get', ['update', '-qq'], env) && run('apt-get', install, env)) return
  }
  if (!hasBrowser) console.error(`Please install Chromium (packages: ${missing.join(' ')}).`)
}

installPackages()
installBrowser()
