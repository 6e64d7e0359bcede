import { spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createHome } from '../../dev/launch'
import { withoutNpmAdditions } from '../../dev/npm-environment'
import { ROOT } from '../../dev/root'
import { eventually } from '../eventually'
import { gone, listProcesses } from '../processes'
import { processesOf } from './app'

test.each(['SIGTERM', 'SIGKILL'] as const)(
  'npm start runs the application, which ends with it by %s',
  async (signal) => {
    const home = createHome()
    onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
    // The tests run under npm too.
    const { DISPLAY: _, WAYLAND_DISPLAY: __, ...env } = await withoutNpmAdditions(process.env)
    const npm = spawn('npm', ['start'], {
      cwd: ROOT,
      env: {
        ...env,
        ELECTRON_SKIP_BINARY_DOWNLOAD: '1',
        HOME: home,
        npm_config_init_author_name: 'Ada',
        VELL_DESKTOP_USER_DATA_DIR: join(home, 'data'),
      },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    onTestFinished(() => void npm.kill())
    let output = ''
    npm.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text
    })
    // It may have to build first.
    await vi.waitFor(() => expect(output).toContain('Vell-Corvane runs'), { timeout: 90_000 })
    await eventually(() => expect(output).toContain('It starts in Chinese. For English: 设置'))
    await eventually(() => expect(output).toContain('Vell binary resolution'))
    const started = processesOf(home)
    expect(started.length).toBeGreaterThan(4)
    const application = listProcesses().find(
      ({ pid, command }) => started.includes(pid) && command.includes('run.js --require'),
    )!
    const added = Object.keys(application.env).filter((name) => !(name in env))
    expect(added.filter((name) => /^npm_|^(INIT_CWD|COLOR|EDITOR)$/.test(name))).toEqual([
      'npm_config_init_author_name',
    ])
    expect(application.env.PATH).not.toMatch(/node_modules\/\.bin|node-gyp-bin/)
    npm.kill(signal)
    await Promise.all(started.map((pid) => gone(pid, 20_000)))
  },
  150_000,
)
