import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join, relative } from 'node:path'
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { qorAgent, vellAgent } from '../../../dev/agent/testing'
import { startPracticeRegistry } from '../../../dev/practice-site/registry'
import { eventually } from '../../../test/eventually'
import { request } from '../../../test/requests'
import { setVellExecutableOverride } from '../../agent/find/cli'
import { appLog } from '../../base/app-log'
import { GUI_DATA_ENV_VAR } from '../../base/data-dir'
import { endAll } from '../../base/lifetime'
import { registerPackageHandlers } from './package-handlers'
import { finishBrokenOffChange } from './packages'

const OPEN_ENDS = '@vell-practice/open-ends'
const FIRST_LOOK = '@vell-practice/first-look'

let home: string
let cwd: string
let registry: Awaited<ReturnType<typeof startPracticeRegistry>>

beforeAll(() =>
  registerPackageHandlers({
    workspaceManager: {
      getActiveVellManager: () => null,
      getActiveWorkspace: () => ({ path: cwd }) as never,
    },
  }),
)

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'packages-'))
  cwd = join(home, 'project')
  mkdirSync(cwd)
  registry = await startPracticeRegistry()
  vi.stubEnv('HOME', home)
  vi.stubEnv(GUI_DATA_ENV_VAR, join(home, 'data'))
  vi.stubEnv('VELL_DESKTOP_NPM_REGISTRY', registry.address)
  vi.stubEnv('npm_config_fetch_retries', '0')
  vi.spyOn(console, 'log').mockReturnValue()
  setVellExecutableOverride(await vellAgent(), 'vell')
  return async () => {
    await registry.close()
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  }
})

const readJson = (path: string) => JSON.parse(readFileSync(join(home, path), 'utf8'))
function put(path: string, value: unknown): void {
  const file = join(home, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, JSON.stringify(value))
}

test('two installations at once both last, and each learns of its update', async () => {
  const sources = [OPEN_ENDS, FIRST_LOOK].map((name) => `npm:${name}`)
  const results = await Promise.all(sources.map((spec) => request('package:install', spec)))
  expect(results.map(({ success }) => success)).toEqual([true, true])
  expect(readJson('.vell/agent/settings.json').packages).toEqual(sources)
  const versionOf = (name: string) =>
    readJson(`.vell/agent/npm/node_modules/${name}/package.json`).version
  expect([versionOf(OPEN_ENDS), versionOf(FIRST_LOOK)]).toEqual(['1.0.0', '1.0.0'])
  expect(await request('package:check-updates')).toEqual([])

  registry.releaseUpdates()
  const update = { installedVersion: '1.0.0', latestVersion: '1.1.0' }
  expect(await request('package:check-updates')).toEqual(
    sources.map((source) => ({ source, ...update })),
  )
  expect((await request('package:update', sources[0]!)).success).toBe(true)
  expect([versionOf(OPEN_ENDS), versionOf(FIRST_LOOK)]).toEqual(['1.1.0', '1.0.0'])
  expect((await request('package:update-all')).success).toBe(true)
  expect(await request('package:check-updates')).toEqual([])

  await registry.close()
  const failed = await request('package:install', 'npm:left-out')
  expect(failed).toMatchObject({ success: false, output: expect.stringContaining('ECONNREFUSED') })
  expect((await request('package:remove', sources[0]!)).success).toBe(true)
  expect(await request('package:list-installed')).toMatchObject([{ source: sources[1] }])
}, 60_000)

test('an update that is killed with everything is offered again, and finished by the next start', async () => {
  const source = `npm:${OPEN_ENDS}`
  await request('package:install', source)
  registry.releaseUpdates()
  const modules = join(home, '.vell/agent/npm/node_modules')
  const folder = join(modules, OPEN_ENDS)
  // What npm leaves: the old package moved aside, of the new one the first files.
  renameSync(folder, join(dirname(folder), '.open-ends-qsmeRrI6'))
  put(relative(home, join(folder, 'package.json')), { name: OPEN_ENDS, version: '1.1.0' })
  expect(await request('package:check-updates')).toEqual([
    { source, installedVersion: '1.0.0', latestVersion: '1.1.0' },
  ])

  expect(await finishBrokenOffChange(0)).toBe(false)
  put('data/package-change.json', { kind: 'update', spec: source, engine: 'vell', cwd })
  expect(await finishBrokenOffChange(0)).toBe(true)
  expect(readdirSync(folder).sort()).toEqual(['package.json', 'skills'])
  expect(await request('package:check-updates')).toEqual([])

  const note = join(home, 'data/package-change.json')
  const install = { kind: 'install', spec: source, engine: 'vell', cwd }
  put('data/package-change.json', { ...install, isOld: true })
  const finished = finishBrokenOffChange(500)
  // Written anew while it waits: another kill now is made good by the start after it.
  await eventually(() => expect(JSON.parse(readFileSync(note, 'utf8'))).toEqual(install))
  await request('package:remove', source)
  await finished
  expect(await request('package:list-installed')).toEqual([])
  expect(existsSync(note)).toBe(false)
}, 60_000)

test('a package that a full disk left incomplete is not called installed', async () => {
  const npm = join(home, 'bin/npm')
  mkdirSync(dirname(npm))
  const warning = 'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write'
  writeFileSync(npm, `#!/bin/sh\necho '${warning}' >&2\n`, { mode: 0o755 })
  vi.stubEnv('PATH', [dirname(npm), process.env.PATH].join(delimiter))
  expect(await request('package:install', `npm:${OPEN_ENDS}`)).toMatchObject({
    success: false,
    output: expect.stringContaining('The disk was full'),
  })
})

test('packages are listed whatever stands beside them', async () => {
  put('.vell/agent/settings.json', {
    packages: ['npm:tool', { source: 'npm:@s/p@beta' }, 42, { source: null }],
  })
  put('project/.vell/settings.json', { packages: ['npm:tool', 'npm:../../../outside'] })
  put('outside/package.json', { version: '0.0.1' })
  const rows = await request('package:list-installed')
  expect(rows.map(({ name, source, version, scope }) => [name, source, version, scope])).toEqual([
    ['tool', 'npm:tool', null, 'global'],
    ['@s/p', 'npm:@s/p@beta', 'beta', 'global'],
    ['unknown', '42', null, 'global'],
    ['', '', null, 'global'],
    ['tool', 'npm:tool', null, 'project'],
    ['../../../outside', 'npm:../../../outside', null, 'project'],
  ])
  expect(await request('package:check-updates')).toEqual([])
  rmSync(join(cwd, '.vell/settings.json'))
  symlinkSync('/dev/zero', join(cwd, '.vell/settings.json'))
  expect(await request('package:list-installed')).toHaveLength(4)
  await expect(request('package:install', '--global')).rejects.toThrow(
    'Invalid package specification',
  )
  await expect(request('package:remove', 7 as never)).rejects.toThrow('must be a string')
})

test('a plugin of the variant keeps its features and its rest when it is updated', async () => {
  setVellExecutableOverride(await qorAgent(home), 'qor')
  expect((await request('package:install', OPEN_ENDS)).success).toBe(true)
  put('.qor/plugins/state.json', { disabled: [OPEN_ENDS], features: { [OPEN_ENDS]: ['a', 'b'] } })
  registry.releaseUpdates()
  const updates = [{ source: OPEN_ENDS, installedVersion: '1.0.0', latestVersion: '1.1.0' }]
  expect(await request('package:check-updates')).toEqual(updates)
  expect((await request('package:update-all')).success).toBe(true)
  expect(await request('package:list-installed')).toEqual([
    {
      name: OPEN_ENDS,
      source: OPEN_ENDS,
      type: 'package',
      version: '1.1.0',
      path: join(home, '.qor/plugins/node_modules', OPEN_ENDS),
      npmName: OPEN_ENDS,
    },
  ])
  const state = readFileSync(join(home, '.qor/plugins/state.json'))
  writeFileSync(join(home, '.qor/plugins/state.json'), 'damaged')
  await expect(request('package:list-installed')).rejects.toThrow('qor plugin list failed')
  writeFileSync(join(home, '.qor/plugins/state.json'), state)
  expect(readJson('.qor/plugins/state.json')).toEqual({
    disabled: [OPEN_ENDS],
    features: { [OPEN_ENDS]: ['a', 'b'] },
  })
  put('.qor/plugins/package.json', { dependencies: { [OPEN_ENDS]: '1.1.0' } })
  expect((await request('package:update', OPEN_ENDS)).output).toContain('is pinned')
  put('.qor/plugins/package.json', { dependencies: { [OPEN_ENDS]: 'github:somebody/else' } })
  expect((await request('package:list-installed'))[0]).not.toHaveProperty('npmName')
  put('.qor/plugins/package.json', { dependencies: { [OPEN_ENDS]: '1.1.0' } })
  expect((await request('package:remove', OPEN_ENDS)).success).toBe(true)
  expect(await request('package:list-installed')).toEqual([])
}, 60_000)

test('the variant without bun says where to get it; other failures stand as they are', async () => {
  const marker = 'Executable not found in $PATH: "bun"'
  const agent = join(home, 'qor')
  writeFileSync(agent, `#!/bin/sh\necho '${marker}' >&2\nexit 1\n`, { mode: 0o755 })
  setVellExecutableOverride(agent, 'qor')
  expect((await request('package:install', 'plug')).output).toMatch(/^QOR needs bun/)
  expect((await request('package:remove', 'plug')).output).toBe(marker)
  expect((await request('package:update', 'plug')).output).toBe(
    `Could not read the QOR plugin list: ${marker}`,
  )
  await expect(request('package:check-updates')).rejects.toThrow('qor plugin list failed: ')
  const warn = vi.spyOn(appLog, 'warn')
  await expect(request('package:list-installed')).rejects.toThrow(marker)
  put('data/package-change.json', { kind: 'update', spec: 'plug', engine: 'qor', cwd })
  await finishBrokenOffChange(0)
  // What the agent prints may hold a key.
  expect(warn.mock.calls.join()).not.toContain(marker)
})

test('an application that quits ends an installation and leaves nothing half done', async () => {
  const silent = createServer(() => {}).listen(0, '127.0.0.1')
  onTestFinished(() => {
    silent.closeAllConnections()
    silent.close()
  })
  await once(silent, 'listening')
  const { port } = silent.address() as AddressInfo
  vi.stubEnv('VELL_DESKTOP_NPM_REGISTRY', `http://127.0.0.1:${port}`)
  const installing = request('package:install', `npm:${OPEN_ENDS}`)
  const waiting = expect(request('package:install', `npm:${FIRST_LOOK}`)).rejects.toThrow(
    'quitting',
  )
  const [{ socket }] = await once(silent, 'request')
  const closed = once(socket, 'close')
  await endAll()
  await closed
  expect((await installing).success).toBe(false)
  await waiting
  expect(existsSync(join(home, '.vell/agent/settings.json'))).toBe(false)
  expect(existsSync(join(home, '.vell/agent/npm/node_modules'))).toBe(false)
}, 30_000)
