import { spawn } from 'node:child_process'
import { readdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { newestBuild } from '../../bin/builds.js'
import { createHome } from '../../dev/launch'
import { withoutNpmAdditions } from '../../dev/npm-environment'
import { ROOT } from '../../dev/root'
import { eventually } from '../eventually'
import { gone, listProcesses } from '../processes'
import { processesOf } from './app'

/** Runs a command of the checkout as a user would, in a home of its own. */
async function startBy(command: string, args: string[], added: Record<string, string> = {}) {
  const home = createHome()
  // The tests run under npm too.
  const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = await withoutNpmAdditions(process.env)
  const child = spawn(command, args, {
    cwd: ROOT,
    env: {
      ...env,
      ELECTRON_SKIP_BINARY_DOWNLOAD: '1',
      HOME: home,
      VELL_DESKTOP_USER_DATA_DIR: join(home, 'data'),
      ...added,
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  onTestFinished(async () => {
    child.kill()
    await Promise.all(processesOf(home).map((pid) => gone(pid, 20_000)))
    rmSync(home, { recursive: true, force: true, maxRetries: 10 })
  })
  let output = ''
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text
  })
  // It may have to build first.
  await vi.waitFor(() => expect(output).toContain('Vell-Corvane runs'), { timeout: 90_000 })
  return {
    child,
    env,
    output: () => output,
    processes: () => processesOf(home),
    application: () =>
      eventually(() => {
        const ours = processesOf(home)
        const found = listProcesses().find(
          ({ pid, command }) => ours.includes(pid) && command.includes('run.js --require'),
        )
        if (!found) throw new Error('No application runs')
        return found
      }),
  }
}

test.each(['SIGTERM', 'SIGKILL'] as const)(
  'npm start runs the application, which ends with it by %s',
  async (signal) => {
    const npm = await startBy('npm', ['start'], { npm_config_init_author_name: 'Ada' })
    await eventually(() =>
      expect(npm.output()).toContain('It starts in Chinese. For English: 设置'),
    )
    await eventually(() => expect(npm.output()).toContain('Vell binary resolution'))
    const started = npm.processes()
    expect(started.length).toBeGreaterThan(4)
    const application = await npm.application()
    const added = Object.keys(application.env).filter((name) => !(name in npm.env))
    expect(added.filter((name) => /^npm_|^(INIT_CWD|NODE|COLOR|EDITOR)$/.test(name))).toEqual([
      'npm_config_init_author_name',
    ])
    expect(application.env.PATH).not.toMatch(/node_modules\/\.bin|node-gyp-bin/)
    npm.child.kill(signal)
    await Promise.all(started.map((pid) => gone(pid, 20_000)))
  },
  150_000,
)

/** As an editor does it, for all who watch the file or compare its time. */
function saver(path: string) {
  const file = join(ROOT, path)
  const { atime, mtime } = statSync(file)
  onTestFinished(() => utimesSync(file, atime, mtime))
  return () => utimesSync(file, new Date(), new Date())
}

test('what a start builds is the page for users, whose own variables stay as they are', async () => {
  saver('ui/index.html')()
  const args = ['--import', 'tsx', 'dev/start.ts']
  const { application } = await startBy('node', args, { NODE_ENV: 'development' })
  expect((await application()).env.NODE_ENV).toBe('development')
  const assets = join(newestBuild(ROOT)!, 'dist/ui/assets')
  const react = readdirSync(assets).find((name) => name.startsWith('react-'))!
  expect(readFileSync(join(assets, react), 'utf8').includes('React DevTools')).toBe(false)
}, 150_000)

test('hot reload outlasts a file that is saved twice', async () => {
  const { child, output } = await startBy('npm', ['run', 'dev'])
  const starts = () => output().split('Vell binary resolution').length
  // Both the main process and the bridge are built from it.
  const save = saver('shared/bridge/channels.ts')
  for (let round = 1; round <= 3; round++) {
    await eventually(() => expect(starts()).toBeGreaterThan(round))
    save()
    await sleep(100)
    save()
  }
  await eventually(() => expect(starts()).toBeGreaterThan(4))
  expect(child.exitCode).toBeNull()
}, 150_000)
