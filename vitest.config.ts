import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'

/** Set by the user, a git hook or an agent, these would lead the tests to work that isn't theirs. */
const USERS = /^(GIT|LC|XDG|npm_config|QOR|VELL_(AGENT|CODING|DESKTOP|TEAMS))_|^LANGUAGE$/i

for (const name of Object.keys(process.env)) if (USERS.test(name)) delete process.env[name]
process.umask(0o022)
// On macOS it lies behind a link, and programs name the folder that the link leads to.
process.env.TMPDIR = realpathSync(tmpdir())
const home = mkdtempSync(join(tmpdir(), 'vell-test-home-'))
process.once('exit', () => rmSync(home, { recursive: true, force: true }))
Object.assign(process.env, {
  HOME: home,
  LANG: 'C.UTF-8',
  GIT_CONFIG_NOSYSTEM: '1',
  // No bus, so no keyring of the user's.
  DBUS_SESSION_BUS_ADDRESS: 'disabled:',
})

const electron = fileURLToPath(new URL('./shell/electron.ts', import.meta.url))

const TIMED = 'test/e2e/team-room-cost.test.ts'

const windowTests = (
  name: string,
  groupOrder: number,
  files: { include: string[]; exclude?: string[] },
) => ({
  extends: true as const,
  test: {
    name,
    ...files,
    globalSetup: ['test/e2e/build.ts'],
    sequence: { groupOrder },
    testTimeout: 60_000,
    hookTimeout: 60_000,
    maxWorkers: 3,
  },
})

export default defineConfig({
  resolve: { alias: { electron } },
  test: {
    silent: 'passed-only',
    expect: { poll: { timeout: 20_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{bin,main,bridge,ui,shared,locales,resources,shell,dev}/**/*.test.{ts,tsx}'],
          globalSetup: ['test/agent-resources.ts'],
          setupFiles: ['test/outlived.ts'],
          testTimeout: 60_000,
        },
      },
      // After the unit tests: windows need the machine for themselves.
      windowTests('e2e', 1, { include: ['test/e2e/**/*.test.ts'], exclude: [TIMED] }),
      // Last and alone: beside other windows, two times would differ by what those are doing.
      windowTests('timed', 2, { include: [TIMED] }),
    ],
  },
})
