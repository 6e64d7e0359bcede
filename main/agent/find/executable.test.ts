/*
 * Checks the search for an agent on made-up machines, each described by its files, its environment
 * and what its programs print. `cases` holds single rules with the fields they decide, while
 * `orders` fixes the full ranking of places for each engine and platform. Further tests cover the
 * helpers for settings and PATH and the text of a failure. The test of `runCapture` is the
 * exception: it starts real processes and needs `sh`.
 */
import { describe, expect, test } from 'vitest'
import { type Machine, machine } from '../testing'
import {
  describeVellResolutionFailure,
  type EngineSetting,
  normalizeOverride,
  resolveVellBinary,
} from './executable'
import { runCapture } from './probes'
import { mergePathEntries, parseShellPath, whichInPath } from './search-path'

/**
 * The agent's script relative to an npm prefix. Global packages lie below `lib` on Linux and macOS
 * and directly in the prefix on Windows, hence the two ways it is joined below.
 */
const CLI = 'node_modules/@brannock/vell-coding-agent/dist/cli.js'
const WINDOWS_CLI = CLI.replaceAll('/', '\\')

/**
 * One machine, the settings and the part of the result that matters. A machine that says nothing
 * else has `/bin` as its PATH, `/home/me` as home and `/data` for the application's data, as the
 * expected paths show.
 */
interface Case {
  name: string
  /**
   * The keys of `outputs` are the programs as the search calls them, so npm is `npm.cmd` on
   * Windows and the login shell is `/bin/bash`.
   */
  on: Machine
  /**
   * Left out, it is passed as null, which means that no path is configured.
   */
  override?: string
  /**
   * Left out, it stays undefined and `resolveVellBinary` takes its default, `auto`.
   */
  engine?: EngineSetting
  /**
   * Compared with `toMatchObject`, so a field that is not named here is not checked.
   */
  finds: object
}

/**
 * Versions are compared by number: 20.11.1 beats 9.0.0 and 1.10.0 beats 1.3.0, where an order by
 * text would choose the other one. The shell's answer is merged behind the PATH that is already
 * there: `/bin` and `/shell:/bin` give `/bin:/shell`.
 */
const cases: Case[] = [
  {
    name: 'the npm prefix wins over PATH',
    on: { files: [`/npm/lib/${CLI}`, '/bin/vell'], outputs: { npm: '/npm\n' } },
    finds: { script: `/npm/lib/${CLI}`, source: 'npm-prefix', useNode: true },
  },
  {
    name: 'PATH includes what the login shell adds',
    on: {
      files: ['/shell/vell'],
      outputs: { '/bin/bash': 'hi __VELL_PATH_START__/shell:/bin__VELL_PATH_END__ $' },
    },
    finds: { script: '/shell/vell', source: 'path', useNode: false, pathEnv: '/bin:/shell' },
  },
  {
    name: 'the newest Node of a version manager',
    on: {
      files: ['v9.0.0', 'v20.11.1', 'v18.20.0'].map(
        (version) => `/home/me/.nvm/versions/node/${version}/lib/${CLI}`,
      ),
    },
    finds: {
      script: `/home/me/.nvm/versions/node/v20.11.1/lib/${CLI}`,
      source: 'version-manager',
    },
  },
  {
    name: 'our own release only when nothing else is there, whatever else lies beside it',
    on: {
      files: ['1.3.0', '1.10.0', '.staging-12'].map(
        (name) => `/data/vell-agent/releases/${name}/${CLI}`,
      ),
    },
    finds: { script: `/data/vell-agent/releases/1.10.0/${CLI}`, source: 'bundled' },
  },
  {
    name: 'a missing configured path does not stop the search',
    on: { files: ['/bin/vell'] },
    override: '/gone',
    finds: { script: '/bin/vell', source: 'path', found: true, rejectedOverride: '/gone' },
  },
  {
    name: 'a configured prefix folder leads to the script below it',
    on: { files: [`/opt/x/lib/${CLI}`] },
    override: '/opt/x',
    finds: { script: `/opt/x/lib/${CLI}`, source: 'override', rejectedOverride: null },
  },
  {
    name: 'auto passes over a qor that tells no version',
    on: {
      files: ['/bin/qor', '/home/me/.bun/bin/qor'],
      outputs: { '/bin/qor': 'a game', '/home/me/.bun/bin/qor': 'qor 1.4.2' },
    },
    finds: { script: '/home/me/.bun/bin/qor', source: 'qor' },
  },
  {
    name: 'engine qor with a missing path searches nothing else',
    on: { files: ['/bin/qor', '/bin/vell'] },
    override: '/gone',
    engine: 'qor',
    finds: { script: 'qor', found: false, rejectedOverride: '/gone' },
  },
  {
    name: 'the name qor under engine vell',
    on: { files: ['/bin/qor', '/bin/vell'] },
    override: 'qor',
    engine: 'vell',
    finds: { script: '/bin/qor', source: 'override' },
  },
  {
    name: 'Windows prefers the script beside a shim',
    on: { windows: true, files: ['C:\\bin\\vell.cmd', `C:\\bin\\${WINDOWS_CLI}`] },
    finds: { script: `C:\\bin\\${WINDOWS_CLI}`, useNode: true, needsShell: false },
  },
  {
    name: 'Windows runs a lone shim through cmd.exe',
    on: { windows: true, files: ['C:\\bin\\vell.cmd'] },
    finds: { script: 'C:\\bin\\vell.cmd', useNode: false, needsShell: true },
  },
  {
    name: 'a PowerShell launcher stands for the shim beside it',
    on: { windows: true, files: ['C:\\x\\vell.ps1', 'C:\\x\\vell.cmd'] },
    override: 'C:\\x\\vell.ps1',
    finds: { script: 'C:\\x\\vell.cmd', source: 'override', needsShell: true },
  },
  {
    name: 'a lone PowerShell launcher is no agent',
    on: {
      windows: true,
      files: ['C:\\bin\\vell.ps1', 'C:\\bin\\qor.ps1'],
      env: { PATHEXT: '.PS1;.CMD' },
    },
    finds: { script: 'vell.cmd', found: false, source: 'fallback' },
  },
]

// These machines have no real files behind them, so a Windows case runs on any platform.
test.each(cases)('$name', async ({ on, override, engine, finds }) => {
  expect(await resolveVellBinary(machine(on).probes, override ?? null, engine)).toMatchObject(finds)
})

/** Every place a search knows on a machine, the preferred first. */
const orders: {
  name: string
  /**
   * The files are left out because the test below puts them on the machine itself.
   */
  on: Omit<Machine, 'files'>
  engine: EngineSetting
  /**
   * Each entry is both a file on the machine and the script expected from the search, so it must
   * be written exactly as the search returns it. The position is what is tested: npm's prefix
   * comes first for vell but last for qor, and on the Windows PATH `.exe` goes before `.cmd`.
   */
  places: string[]
}[] = [
  {
    name: 'vell on Linux and macOS',
    on: { env: { FNM_DIR: '/fnm' }, outputs: { npm: '/npm' } },
    engine: 'vell',
    places: [
      `/npm/${CLI}`,
      `/npm/lib/${CLI}`,
      '/npm/bin/vell',
      '/bin/vell',
      `/home/me/.nvm/versions/node/v22.0.0/lib/${CLI}`,
      '/home/me/.nvm/versions/node/v20.0.0/bin/vell',
      `/home/me/.local/share/fnm/node-versions/v1/installation/lib/${CLI}`,
      `/home/me/Library/Application Support/fnm/node-versions/v1/installation/lib/${CLI}`,
      `/home/me/.volta/tools/image/node/1/lib/${CLI}`,
      `/home/me/.asdf/installs/nodejs/1/lib/${CLI}`,
      `/home/me/.local/share/mise/installs/node/1/lib/${CLI}`,
      `/home/me/.nodenv/versions/1/lib/${CLI}`,
      `/usr/local/n/versions/node/1/lib/${CLI}`,
      `/fnm/node-versions/v1/installation/lib/${CLI}`,
      `/home/me/.vell/agent/install/releases/2/${CLI}`,
      '/home/me/.vell/agent/bin/vell',
      `/home/me/.npm-global/${CLI}`,
      `/home/me/.npm-packages/${CLI}`,
      `/opt/homebrew/lib/${CLI}`,
      `/usr/local/lib/${CLI}`,
      `/usr/lib/${CLI}`,
      '/home/me/.npm-global/bin/vell',
      '/opt/homebrew/bin/vell',
      '/usr/local/bin/vell',
      '/usr/bin/vell',
      '/home/me/.local/bin/vell',
      `/data/vell-agent/releases/1.0.0/${CLI}`,
    ],
  },
  {
    name: 'vell on Windows',
    on: {
      windows: true,
      env: {
        USERPROFILE: 'C:\\me',
        APPDATA: 'C:\\roaming',
        LOCALAPPDATA: 'C:\\local',
        NVM_HOME: 'C:\\nvm',
      },
      outputs: { 'npm.cmd': 'C:\\npm\r\n' },
    },
    engine: 'vell',
    places: [
      `C:\\npm\\${WINDOWS_CLI}`,
      'C:\\npm\\vell.cmd',
      'C:\\npm\\vell.exe',
      'C:\\bin\\vell.exe',
      'C:\\bin\\vell.cmd',
      `C:\\nvm\\v22.0.0\\${WINDOWS_CLI}`,
      'C:\\roaming\\nvm\\v20.0.0\\vell.cmd',
      `C:\\roaming\\fnm\\node-versions\\v1\\installation\\${WINDOWS_CLI}`,
      `C:\\local\\fnm\\node-versions\\v1\\installation\\${WINDOWS_CLI}`,
      `C:\\local\\Volta\\tools\\image\\node\\1\\${WINDOWS_CLI}`,
      `C:\\me\\.vell\\agent\\install\\releases\\2\\${WINDOWS_CLI}`,
      'C:\\me\\.vell\\agent\\bin\\vell.cmd',
      `C:\\roaming\\npm\\${WINDOWS_CLI}`,
      'C:\\roaming\\npm\\vell.cmd',
      `C:\\local\\npm\\${WINDOWS_CLI}`,
      'C:\\local\\npm\\vell.cmd',
      `C:\\Program Files\\nodejs\\${WINDOWS_CLI}`,
      `C:\\data\\vell-agent\\releases\\1.0.0\\${WINDOWS_CLI}`,
    ],
  },
  {
    name: 'qor on Linux and macOS',
    on: { outputs: { npm: '/npm' } },
    engine: 'qor',
    places: [
      '/bin/qor',
      '/home/me/.local/bin/qor',
      '/home/me/.bun/bin/qor',
      '/home/me/.npm-global/bin/qor',
      '/home/me/.npm-packages/bin/qor',
      '/opt/homebrew/bin/qor',
      '/usr/local/bin/qor',
      '/usr/bin/qor',
      '/npm/bin/qor',
      '/npm/qor',
    ],
  },
  {
    name: 'qor on Windows',
    on: {
      windows: true,
      env: { USERPROFILE: 'C:\\me', APPDATA: 'C:\\roaming', LOCALAPPDATA: 'C:\\local' },
      outputs: { 'npm.cmd': 'C:\\npm\r\n' },
    },
    engine: 'qor',
    places: [
      'C:\\bin\\qor.exe',
      'C:\\roaming\\npm\\qor.exe',
      'C:\\local\\npm\\qor.exe',
      'C:\\local\\qor\\qor.exe',
      'C:\\me\\.bun\\bin\\qor.exe',
      'C:\\npm\\qor.cmd',
      'C:\\npm\\qor.exe',
    ],
  },
]

// Runs one search for each place, on a machine where that place and the ones after it exist. For
// places a, b and c the machines hold abc, bc and c, and the answers must be a, b and c. A new
// place belongs at its rank in the list; if two were swapped, the answer would differ from the
// list at the first of them.
test.each(orders)('the order of the search for $name', async ({ on, engine, places }) => {
  const searches = places.map(async (_, index) => {
    // Dropping the places before `index` makes this one the best that is left.
    const { probes } = machine({ ...on, files: places.slice(index) })
    return (await resolveVellBinary(probes, null, engine)).script
  })
  expect(await Promise.all(searches)).toEqual(places)
})

// Asking npm means starting a program, which the search for qor puts off until the folders it can
// simply look into are used up.
test('npm is asked for qor only when the nearer places have none', async () => {
  const near = machine({ files: ['/bin/qor'] })
  // The result does not matter here, since the test looks at which programs the search started.
  await resolveVellBinary(near.probes, null, 'qor')
  // The login shell is still asked, because the PATH is settled before any place is looked at.
  expect(near.asked).toEqual(['/bin/bash'])
})

test.each([
  [undefined, null],
  [" 'VELL.CMD' ", null],
  ['""', null],
  ['QOR.exe', 'QOR.exe'],
  ['~', '/h'],
  ['~/tools/vell', '/h/tools/vell'],
  ['"/a b/vell"', '/a b/vell'],
  ['./vell', './vell'],
])('the setting %j means %j', (raw, override) => {
  // `" 'VELL.CMD' "` loses its spaces and quotes and is then the plain name in another case, which
  // means a search. `QOR.exe` is kept as typed, since it chooses an engine, and `./vell` stays
  // relative because just a leading `~` is expanded.
  expect(normalizeOverride(raw, '/h')).toBe(override)
})

describe('PATH', () => {
  test('relative entries never count', async () => {
    // `bin/x` and `./x` do exist on this machine, so a lookup that accepted `.`, the empty entry
    // or `bin` would return one of them instead of `/ok/x`.
    const { probes } = machine({ files: ['bin/x', './x', '/ok/x'] })
    expect(await whichInPath(probes, 'x', '.::bin:/ok')).toBe('/ok/x')
    // `\rooted` names no drive and depends on the current one, so it counts as relative. The
    // quotes around `C:\a b` are part of the PATH entry and must be taken off before the file is
    // looked up.
    const windows = machine({ windows: true, files: ['C:\\a b\\x.exe', '\\rooted\\x.exe'] })
    expect(await whichInPath(windows.probes, 'x', '\\rooted;"C:\\a b"')).toBe('C:\\a b\\x.exe')
  })

  test('a cut answer of the shell counts for nothing, known entries are not repeated', () => {
    // Without the end marker the last entry may be cut in the middle, so the whole answer is
    // dropped.
    expect(parseShellPath('__VELL_PATH_START__/a:/b')).toBeNull()
    // The first list keeps its own repeated `/a`. From the second, `/b` is added once, while the
    // empty entry, `/a` and the second `/b` add nothing.
    expect(mergePathEntries('/a:/a:', '/b::/a:/b', ':')).toBe('/a:/a:/b')
  })
})

test('a program that does not end is given up, however stubborn', async () => {
  // The real PATH is handed over so that `sh` and `sleep` can be found.
  const options = { shell: false, timeoutMs: 300, pathEnv: process.env.PATH ?? '' }
  // The shell ignores TERM, so a polite request does not end it within the 300 ms. It has printed
  // `x` by then, but a partial output is not returned.
  expect(await runCapture('sh', ['-c', 'trap "" TERM; echo x; sleep 30'], options)).toBeNull()
  // Output of a program that fails is dropped as well, so callers have null as the one sign of no
  // answer.
  expect(await runCapture('sh', ['-c', 'echo out; exit 1'], options)).toBeNull()
  // A program that cannot be started gives null too, not a rejected promise.
  expect(await runCapture('/no/such/program', [], options)).toBeNull()
  // The control case, with a longer limit so that a slow start of the shell does not count as a
  // timeout.
  expect(await runCapture('sh', ['-c', 'echo out'], { ...options, timeoutMs: 10_000 })).toBe(
    'out\n',
  )
})

test('the failure names the configured path and both install commands', async () => {
  const { probes } = machine({ files: [] })
  // No translator is passed, so the text comes from the default `t`, and the expected words are
  // the English ones.
  const text = describeVellResolutionFailure(await resolveVellBinary(probes, '/gone'))
  // The path stands on an indented line of its own, which keeps a long one readable and easy to
  // copy.
  expect(text).toContain('does not exist:\n  /gone\n')
  expect(text).toContain('npm install -g @brannock/vell-coding-agent')
  expect(text).toContain('bun install -g @qorvell/vell-coding-agent')
})
