/*
 * Checks how council programs are found and how their launch commands are built, without touching
 * the real machine. A described machine supplies the files, environment and command outputs, and a
 * stub stands in for the configured agent. The search tests go through resolveAgent and
 * detectAgents, while the launch test hands ready-made installs to buildConsultantLaunch.
 */
import { expect, test } from 'vitest'
import type { VellCli } from '../agent/find/cli'
import { type Machine, machine } from '../agent/testing'
import { buildConsultantLaunch } from './launch'
import { detectAgents, resolveAgent } from './locate'

const without = (description: Machine) => ({
  probes: machine(description).probes,
  // With found false the script is ignored, so even 'vell' has to be searched for like the others.
  configuredAgent: async () => ({ found: false, script: 'vell' }),
})

test.each<[string, Omit<Machine, 'files'>, string[]]>([
  [
    'elsewhere',
    { outputs: { npm: '/prefix\n' } },
    [
      '/bin/codex',
      '/prefix/bin/codex',
      '/opt/homebrew/bin/codex',
      '/usr/local/bin/codex',
      '/usr/bin/codex',
      '/home/me/.local/bin/codex',
      '/home/me/.npm-global/bin/codex',
    ],
  ],
  [
    'on Windows',
    {
      windows: true,
      env: { APPDATA: 'C:\\roaming', LOCALAPPDATA: 'C:\\local' },
      outputs: { 'npm.cmd': 'C:\\prefix' },
    },
    [
      'C:\\bin\\codex.exe',
      'C:\\prefix\\codex.cmd',
      'C:\\roaming\\npm\\codex.cmd',
      'C:\\local\\npm\\codex.cmd',
      'C:\\Program Files\\nodejs\\codex.cmd',
    ],
  ],
])('a member is looked for in order %s', async (_, description, places) => {
  // Each round removes the place that won the round before, so the next one in the list must win.
  // Seven places give eight rounds: the first expects /bin/codex, and the last has no files left
  // and expects null.
  for (let first = 0; first <= places.length; first++) {
    const found = await resolveAgent(
      'codex',
      without({ ...description, files: places.slice(first) }),
    )
    expect(found).toBe(places[first] ?? null)
  }
})

test('only those that are installed are detected', async () => {
  const agents = await detectAgents(without({ files: ['/bin/codex'] }))
  expect(agents.map(({ id, found }) => `${id} ${found}`)).toEqual([
    'vell false',
    'claude false',
    'codex true',
  ])
})

test('the search waits for the folders that the login shell adds', async () => {
  const { probes } = machine({ files: ['/from-shell/claude'] })
  // The folder is added only after an await. A lookup that read PATH before this promise settled
  // would miss /from-shell/claude and report null.
  const configuredAgent = async () => {
    await Promise.resolve()
    probes.env.PATH += ':/from-shell'
    return { found: true, script: '/agent/cli.js' }
  }
  const agents = await detectAgents({ probes, configuredAgent })
  // The first path is the configured script itself, which is returned without a search.
  expect(agents.map(({ path }) => path)).toEqual(['/agent/cli.js', '/from-shell/claude', null])
})

test('a launch says what is missing, and fits the engine and the system', () => {
  expect(buildConsultantLaunch({ id: 'claude', executable: null })).toEqual({
    error: 'Claude was not found. Install it, or remove it from the council members in Settings.',
  })
  // Only the fields that the launch reads matter here, hence the cast.
  const cli = { kind: 'qor', script: '/bin/qor', needsShell: false, failureReason: null } as VellCli
  expect(buildConsultantLaunch({ id: 'vell', cli })).toMatchObject({
    file: '/bin/qor',
    args: ['-p', '--mode', 'json', '--no-session', '--tools', 'read,grep,glob'],
  })
  const failureReason = { kind: 'node-not-found', node: '/no/node' } as const
  expect(buildConsultantLaunch({ id: 'vell', cli: { ...cli, failureReason } })).toEqual({
    error: expect.stringContaining('/no/node'),
  })
  // Passing true for isWindows makes these cases independent of the system that runs the test.
  const onWindows = (executable: string) => buildConsultantLaunch({ id: 'codex', executable }, true)
  expect(onWindows('C:\\a b\\codex.cmd')).toMatchObject({
    file: '"C:\\a b\\codex.cmd"',
    shell: true,
  })
  expect(onWindows('C:\\a b\\codex.exe')).toMatchObject({ shell: false })
  // A quote inside the path throws instead of returning an error value.
  expect(() => onWindows('C:\\a"b\\codex.cmd')).toThrow('cannot be quoted')
})
