/*
 * Drives the functions of `./cli` against real shell scripts laid out in a temporary home, so
 * child processes, timeouts and file checks are not simulated. `./cli` keeps its settings and
 * caches in module variables and a finished search rewrites `process.env.PATH`, so both are put
 * back around each test. Within a test the order of calls matters: a launcher written after a
 * search is seen only once something makes that search outdated.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { appLog } from '../../base/app-log'
import { createAgentInstallInfoReader } from '../install/install-info'
import { runVellCli } from '../run/one-shot'
import {
  adoptSearchPath,
  detectVellInstallations,
  findConfiguredEngineKind,
  getVellCli,
  getVellCliForEngine,
  resetVellResolution,
  resolveStartCli,
  setVellExecutableOverride,
} from './cli'

// A home of our own with real launchers in it, so that searches and runs are the real ones.
let home: string
/**
 * Writes an executable shell script at a path relative to `home` and returns its absolute path,
 * the form in which the searches report it.
 */
const program = (path: string, body: string) => {
  const file = join(home, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, `#!/bin/sh\n${body}\n`)
  chmodSync(file, 0o755)
  return file
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'agent-home-'))
  vi.stubEnv('HOME', home)
  // The launchers' folder is the whole PATH, so the scripts call programs such as `/bin/sleep` by
  // absolute path.
  vi.stubEnv('PATH', join(home, 'bin'))
  vi.stubEnv('NODE', process.execPath)
  // Stands in for the login shell. The `hello` before the marker is noise that the reader of the
  // answer must skip.
  vi.stubEnv(
    'SHELL',
    program('shell', 'echo "hello __VELL_PATH_START__/from-shell__VELL_PATH_END__"'),
  )
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', join(home, 'data'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  setVellExecutableOverride(null)
  // Needed besides the line above, which returns early when the settings are unchanged and a
  // search is stored, and which leaves the list of installations alone.
  resetVellResolution()
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.restoreAllMocks()
})

test('a search holds until the settings change, and widens the PATH of later children', async () => {
  expect((await getVellCli()).failureReason?.kind).toBe('vell-not-found')
  expect(process.env.PATH).toBe(`${join(home, 'bin')}:/from-shell`)
  const vell = program('bin/vell', '')
  // `vell` normalises to null, which equals the current setting. The stored failure therefore
  // stays, although the launcher now exists.
  setVellExecutableOverride('vell')
  expect((await getVellCli()).found).toBe(false)
  // The engine differs from `auto`, so the stored search is dropped and the launcher is found.
  setVellExecutableOverride('vell', 'vell')
  expect(await getVellCli()).toMatchObject({ kind: 'vell', script: vell, failureReason: null })
})

test('the PATH of later children is known before a slow search ends', async () => {
  // A slow npm keeps the search busy after the shell has already answered.
  program('bin/npm', '/bin/sleep 0.5')
  let isFound = false
  const search = getVellCli().then(() => {
    isFound = true
  })
  await adoptSearchPath()
  expect(process.env.PATH).toBe(`${join(home, 'bin')}:/from-shell`)
  expect(isFound).toBe(false)
  // Waits for the slow search, so that it cannot write into the state of the next test.
  await search
})

test('whoever asks during a search shares it, and everything else goes on', async () => {
  const asked = join(home, 'asked')
  // Each start of this shell adds one line break to the file. It then fails, so the shared answer
  // is a failed one.
  vi.stubEnv('SHELL', program('slow-shell', `/bin/sleep 0.5; echo >> '${asked}'; exit 1`))
  let ticks = 0
  const ticking = setInterval(() => ticks++, 20)
  const answers = await Promise.all([
    getVellCli(),
    resolveStartCli({ engine: 'qor' }),
    detectVellInstallations(),
  ])
  clearInterval(ticking)
  // The wait of half a second leaves room for about 25 ticks of 20 ms; a blocked event loop would
  // give hardly any.
  expect(ticks).toBeGreaterThan(1)
  expect(answers).toMatchObject([{ found: false }, { found: false }, []])
  // A single line break means that one shell served all three callers, including the list of
  // installations, which does not go through `find`.
  expect(readFileSync(asked, 'utf8')).toBe('\n')
})

test('whoever needs the engine waits for the search that tells it', async () => {
  program('bin/qor', 'echo 1.2')
  expect(await findConfiguredEngineKind()).toBe('qor')
  // A named engine is answered without a search, so it does not matter that no vell is installed.
  setVellExecutableOverride(null, 'vell')
  expect(await findConfiguredEngineKind()).toBe('vell')
})

test('a search that the settings overtake answers with what they say now', async () => {
  const own = program('own/vell', '')
  program('bin/vell', '')
  const asked = getVellCli()
  // Replaces the searches while the first one runs. `find` notices this when its search ends and
  // starts again with the new path.
  setVellExecutableOverride(own)
  expect((await asked).script).toBe(own)
})

test('a start finds an agent that was removed, moved or installed since the last search', async () => {
  const configured = program('own/vell', '')
  setVellExecutableOverride(configured)
  expect((await resolveStartCli({})).script).toBe(configured)
  // A stored success is checked against the disk at each start, so the removal is noticed without
  // any waiting time.
  rmSync(configured)
  expect((await resolveStartCli({})).failureReason?.kind).toBe('vell-not-found')

  const installed = program('bin/vell', '')
  const later = Date.now() + 60_000
  // A failed search is kept for 5 seconds; a clock 60 seconds ahead makes it outdated. The clock
  // then stands still, so age plays no part in the next step.
  vi.spyOn(Date, 'now').mockReturnValue(later)
  expect((await resolveStartCli({})).script).toBe(installed)
  // The stored result still names this path as rejected. Once the file is back, that alone makes
  // the search outdated, though `bin/vell` still exists.
  program('own/vell', '')
  expect((await resolveStartCli({})).script).toBe(configured)
})

test('a session of an engine that is not installed starts the configured one', async () => {
  const vell = program('bin/vell', '')
  const warn = vi.spyOn(appLog, 'warn').mockImplementation(() => {})
  expect((await resolveStartCli({ engine: 'qor' })).script).toBe(vell)
  expect(warn.mock.calls[0]?.[1]).toBe(
    'Session engine qor is not installed; starting the configured engine instead',
  )
  // Found at once, because a failed search for a named engine is not stored, unlike one for the
  // configured agent.
  const qor = program('bin/qor', '')
  expect(await resolveStartCli({ engine: 'qor' })).toMatchObject({ kind: 'qor', script: qor })
  expect((await getVellCliForEngine('vell')).script).toBe(vell)
})

test('installed agents are listed once each, and the list is the caller’s own', async () => {
  const vell = program('bin/vell', '')
  const qor = program('bin/qor', '')
  const rows = await detectVellInstallations()
  expect(rows).toEqual([
    { kind: 'vell', path: vell, source: 'path' },
    { kind: 'qor', path: qor, source: 'qor' },
  ])
  // Changes the caller's copy; the second answer comes from the cache and still has both rows.
  rows.pop()
  expect(await detectVellInstallations()).toHaveLength(2)
})

test('one run answers what the agent printed, or why it failed', async () => {
  program('bin/vell', 'echo "$PWD:$*"; echo warned >&2')
  // Fails unless the first argument is `plugin`, which shows whether the command was translated
  // for this engine.
  program('bin/qor', 'echo "$*"; [ "$1" = plugin ] || exit 1')
  expect(await runVellCli(['list', 'a b'], home, 20_000)).toEqual({
    success: true,
    output: `${home}:list a b\nwarned\n`,
  })
  const removed = await runVellCli(['remove', 'x'], home, 20_000, 'qor')
  expect(removed).toEqual({ success: true, output: 'plugin uninstall x\n' })
  // `list` reaches qor unchanged, so the script exits with 1. The answer is then what it printed,
  // without the line break.
  expect(await runVellCli(['list'], home, 20_000, 'qor')).toEqual({
    success: false,
    output: 'list',
  })
})

test.each([
  ['exit 1', 'Command failed', 20_000],
  ['exec /bin/sleep 30', 'Command run timed out after 1500ms', 1500],
  ['exec /usr/bin/yes 2>/dev/null', 'The output is larger than 1 MiB', 20_000],
])('a run of "%s" fails in words', async (body, text, timeoutMs) => {
  // With `exec` the long-running program takes the place of the shell, so stopping the agent
  // leaves no child behind.
  program('bin/vell', body)
  const result = await runVellCli(['run'], home, timeoutMs)
  expect(result.success).toBe(false)
  expect(result.output.endsWith(text)).toBe(true)
})

test('the version is asked once while the agent stays the same', async () => {
  program('bin/vell', '')
  let asked = 0
  const read = createAgentInstallInfoReader({
    resolve: async () => {
      const cli = await getVellCli()
      return { cli, resolution: { ...cli, source: 'path', rejectedOverride: null, pathEnv: '' } }
    },
    // The number counts the probes. The leading empty line and `more` show that the version is the
    // first line with text.
    probeVersion: async () => ({ success: true, output: `\n1.4.${++asked} (build 7)\nmore` }),
  })
  expect((await read('/')).version).toBe('1.4.1 (build 7)')
  expect((await read('/elsewhere')).version).toBe('1.4.1 (build 7)')
  // Another agent makes the stored version useless, so the second probe gives 1.4.2.
  program('bin/qor', '')
  setVellExecutableOverride(null, 'qor')
  expect(await read('/')).toMatchObject({ engine: 'qor', version: '1.4.2 (build 7)' })
})
