/*
 * Runs the package service on real temporary folders, with a practice site in the place of the
 * code host and the registry. One helper puts a bundled copy into the resources folder and another
 * serves a release; the tests then compare the returned status with the disk, the settings file
 * and the requests that the site recorded. Each test has its own agent folder, while the site is
 * shared and has its request log emptied before each test.
 */
import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createArchive } from '../../../dev/agent/pack'
import { joinPracticeInternet } from '../../../dev/practice-site/internet.js'
import { type PracticeSite, startPracticeSite } from '../../../dev/practice-site/site'
import type { TeamPackageStatus } from '../../../shared/types/teams'
import { changePackages } from '../../extensions/package-changes'
import { withTeamPackage } from './package-pin'
import { type Publisher, pickLatestTeamRelease } from './releases'
import { TeamPackageService } from './team-package'

const HOST = 'https://vell.example'
const PUBLISHER: Publisher = {
  repository: `${HOST}/lumbrack/vell-agent-teams`,
  codeHostApi: `${HOST}/api`,
  registry: `${HOST}/registry`,
}
/**
 * Spelled just as askCodeHost builds it, query included.
 */
const RELEASES = `${HOST}/api/repos/lumbrack/vell-agent-teams/releases?per_page=10`
const PACKAGE = `${HOST}/registry/@lumbrack%2fvell-agent-teams`
const MANAGED = 'npm:@lumbrack/vell-agent-teams'

let site: PracticeSite
let leave: () => void
let dir: string
let agentDir: string
let pushes: TeamPackageStatus[]
beforeAll(async () => {
  site = await startPracticeSite()
  leave = joinPracticeInternet(site)
})
afterAll(async () => {
  leave()
  await site.close()
})
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'team-package-'))
  agentDir = join(dir, 'agent')
  pushes = []
  site.requests.length = 0
  vi.stubEnv('VELL_CODING_AGENT_DIR', agentDir)
  vi.stubEnv('VELL_DESKTOP_USER_DATA_DIR', join(dir, 'data'))
  // Overrides whatever the machine that runs the tests has set; the test about a user's own entry
  // stubs it again.
  vi.stubEnv('VELL_TEAMS_EXTENSION_ENTRY', '')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(dir, { recursive: true, force: true })
})

/**
 * Without a publisher the service falls back to the PUBLISHER of releases.ts, not to the one
 * above.
 */
const newService = (publisher?: Publisher) =>
  new TeamPackageService({
    // The first folder doesn't exist, so the bundle is found only if the search goes on to the
    // second.
    resourcesDirs: () => [join(dir, 'none'), join(dir, 'resources')],
    publish: (status) => pushes.push(status),
    publisher,
  })

/**
 * Another entry name gives an archive that unpacks well but lacks the file that installArchive
 * asks for.
 */
const archiveOf = (version: string, entry = 'index.ts') =>
  createArchive({
    'package/package.json': JSON.stringify({ version }),
    [`package/extensions/teams/${entry}`]: `// ${version}`,
  })

/**
 * Writes the archive with its manifest. The manifest's version has a leading v, the package.json
 * in the archive has none. A given sha256 takes the place of the right digest, to act as a damaged
 * bundle.
 */
async function ship(version: string, { entry = 'index.ts', sha256 = '' } = {}) {
  const folder = join(dir, 'resources', 'vell-agent-teams')
  mkdirSync(folder, { recursive: true })
  const archive = await archiveOf(version, entry)
  writeFileSync(join(folder, 'teams.tgz'), archive)
  const digest = sha256 || createHash('sha256').update(archive).digest('hex')
  const manifest = { version: `v${version}`, tarball: 'teams.tgz', sha256: digest }
  writeFileSync(join(folder, 'bundle.json'), JSON.stringify(manifest))
}

/**
 * Serves the three answers that an install from the registry needs: the release list with just
 * this version, its manifest and its archive. A given integrity replaces the right digest while
 * the archive stays intact.
 */
async function publish(version: string, { integrity }: { integrity?: string } = {}) {
  const archive = await archiveOf(version)
  const digest = `sha512-${createHash('sha512').update(archive).digest('base64')}`
  const manifest = JSON.stringify({ version, dist: { integrity: integrity ?? digest } })
  site.serve(RELEASES, JSON.stringify([{ tag_name: `v${version}` }]))
  site.serve(`${PACKAGE}/${version}`, manifest)
  site.serve(`${PACKAGE}/-/vell-agent-teams-${version}.tgz`, archive)
}

const installed = () => join(agentDir, 'npm/node_modules/@lumbrack/vell-agent-teams')
/**
 * Undefined stands both for no settings file and for settings without a package list.
 */
const packages = () => {
  const path = join(agentDir, 'settings.json')
  return existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')).packages : undefined
}
/**
 * Staging and backup folders share this start of their names, so one filter finds both.
 */
const leftovers = () =>
  readdirSync(join(agentDir, 'npm')).filter((name) => name.startsWith('.vell'))

test('the shipped package is installed without the network, and the agent told to load it', async () => {
  await ship('1.2.0')
  const status = await newService(PUBLISHER).initialize()
  expect(status).toMatchObject({ phase: 'installed', installedVersion: '1.2.0', error: null })
  expect(status.extensionPath).toBe(join(installed(), 'extensions/teams/index.ts'))
  // One status is published when the operation starts and one when it ends; pinning the settings
  // adds none.
  expect(pushes.map(({ phase }) => phase)).toEqual(['installing', 'installed'])
  expect(packages()).toEqual([MANAGED])
  expect(leftovers()).toEqual([])
  // The publisher has addresses here, so an empty log shows that the bundle was preferred.
  expect(site.requests).toEqual([])

  // A newer copy of the published package is no reason to replace it.
  await ship('1.3.0')
  // Versions are compared just for practice packages, so 1.2.0 stays usable next to a bundled
  // 1.3.0.
  expect(await newService().initialize()).toMatchObject({ installedVersion: '1.2.0' })
})

test('a practice package follows its checkout and is named to no agent', async () => {
  await ship('0.1.0-practice.a')
  await newService().initialize()
  await ship('0.1.0-practice.b')
  const service = newService()
  // The installed practice.a differs from the bundled practice.b, which makes it stale, so
  // initialize installs again.
  expect(await service.initialize()).toMatchObject({ installedVersion: '0.1.0-practice.b' })
  // As npm does to what it doesn't know when it installs another package.
  rmSync(installed(), { recursive: true })
  // The status reads the disk at each call, so the removal shows at once. It is missing and not
  // error, because no operation failed before.
  expect(service.getStatus().phase).toBe('missing')
  expect((await service.install()).status.phase).toBe('installed')
  // pinSettings returns early for a practice version, so no settings file is ever created.
  expect(packages()).toBeUndefined()
})

// The two faults are caught at different points. A wrong digest stops the bundle before the swap
// is queued; the archive without index.ts has a right digest and fails only once it is unpacked
// into staging.
test.each([
  [{ sha256: 'A'.repeat(64) }, 'bundled package failed its integrity check'],
  [{ entry: 'index.js' }, 'installed package has no extensions/teams/index.ts'],
])('a damaged archive is refused and the old package stays: %o', async (fault, detail) => {
  await ship('0.1.0-practice.a')
  const service = newService(PUBLISHER)
  await service.initialize()
  await ship('0.1.0-practice.b', fault)
  // The phase stays installed beside the error, since the old package still works.
  expect(await service.install()).toMatchObject({
    ok: false,
    detail,
    status: { phase: 'installed', installedVersion: '0.1.0-practice.a', error: detail },
  })
  expect(leftovers()).toEqual([])
  rmSync(installed(), { recursive: true })
  // The same failure with nothing installed shows as error.
  expect((await service.install()).status.phase).toBe('error')
  // A bundle that is refused does not lead to a download, although the publisher has addresses.
  expect(site.requests).toEqual([])
})

test('without a shipped copy the registry has one, and later newer ones', async () => {
  await publish('1.2.0')
  const service = newService(PUBLISHER)
  // initialize only reports that there is no bundle; going to the registry is left to install.
  expect((await service.initialize()).error).toContain('no bundled vell-agent-teams package found')
  expect(await service.install()).toMatchObject({
    ok: true,
    status: { installedVersion: '1.2.0', updateAvailable: false },
  })
  expect(packages()).toEqual([MANAGED])

  // As text 1.10.0 sorts before 1.2.0, so this needs a comparison by numbers.
  await publish('1.10.0')
  expect(await service.checkForUpdate()).toMatchObject({
    latestVersion: '1.10.0',
    updateAvailable: true,
    releaseUrl: `${PUBLISHER.repository}/releases/tag/v1.10.0`,
  })
  expect((await service.upgrade()).status).toMatchObject({
    installedVersion: '1.10.0',
    updateAvailable: false,
  })
  // The service still remembers 1.10.0 as the latest release and now has it installed, so a second
  // upgrade has nothing to ask.
  site.requests.length = 0
  expect((await service.upgrade()).ok).toBe(true)
  expect(site.requests).toEqual([])
})

test.each(['', 'sha512-AAAA'])(
  'a download without its digest is never unpacked: %j',
  async (integrity) => {
    await ship('1.0.0')
    const service = newService(PUBLISHER)
    await service.initialize()
    await publish('2.0.0', { integrity })
    // The release is remembered before its download, so the update is still offered after the
    // failure.
    expect(await service.upgrade()).toMatchObject({
      ok: false,
      detail: 'downloaded package failed its integrity check',
      status: { installedVersion: '1.0.0', latestVersion: '2.0.0', updateAvailable: true },
    })
    expect(leftovers()).toEqual([])
  },
)

test('a build without addresses asks nobody', async () => {
  const service = newService()
  // checkForUpdate sets the time only when it got a release.
  expect((await service.checkForUpdate()).checkedAt).toBeNull()
  expect(await service.install()).toMatchObject({
    ok: false,
    detail: 'could not reach the vell-agent-teams repository or registry',
  })
  expect(site.requests).toEqual([])
  expect(packages()).toBeUndefined()
})

test('the registry answers for a code host that refuses', async () => {
  // The refusal makes askCodeHost return null, and so the registry's latest version is asked for.
  site.serve(RELEASES, (_, response) => void response.writeHead(403).end())
  site.serve(`${PACKAGE}/latest`, JSON.stringify({ version: '3.1.0' }))
  expect(await newService(PUBLISHER).checkForUpdate()).toMatchObject({ latestVersion: '3.1.0' })
})

test('it waits for the other changes of packages, and a second one is told that it runs', async () => {
  await ship('1.0.0')
  const service = newService()
  let finish = () => {}
  // Occupies the queue of package changes until finish is called, which holds the install back at
  // its swap.
  const other = changePackages(() => new Promise<void>((resolve) => (finish = resolve)))
  // Not awaited on purpose: the phase is set and published before the first await, so the count
  // taken next already includes that push.
  const install = service.install()
  const pushed = pushes.length
  expect(await service.upgrade()).toMatchObject({
    ok: false,
    detail: 'another vell-agent-teams package operation is already running',
    status: { phase: 'installing' },
  })
  // A refused call returns the status without publishing it.
  expect(pushes).toHaveLength(pushed)
  expect(existsSync(installed())).toBe(false)
  finish()
  await other
  expect((await install).ok).toBe(true)
})

test('an entry of the user’s own needs no package', async () => {
  const entry = join(dir, 'own.ts')
  writeFileSync(entry, '')
  vi.stubEnv('VELL_TEAMS_EXTENSION_ENTRY', entry)
  await ship('1.0.0')
  // The entry alone makes the package usable, so nothing is installed. The phase is still missing,
  // because that goes by an installed version as well.
  expect(await newService().install()).toMatchObject({
    ok: true,
    status: { phase: 'missing', extensionPath: entry, installedVersion: null },
  })
})

test('the newest finished release counts', () => {
  // The draft 3.0.0 and the prerelease 2.1.0 would win by number, so they show that the flags
  // count. 1.9.0 comes before 2.0.0 and has to be replaced by it.
  const releases = [
    { tag_name: 'v3.0.0', draft: true },
    { tag_name: 'v2.1.0', prerelease: true },
    { tag_name: 'release-5' },
    null,
    { tag_name: '1.9.0' },
    { tag_name: 'v2.0.0', html_url: 'https://vell.example/2' },
  ]
  const latest = { version: '2.0.0', url: 'https://vell.example/2' }
  expect(pickLatestTeamRelease(releases, PUBLISHER)).toEqual(latest)
  expect(pickLatestTeamRelease({ message: 'limit' }, PUBLISHER)).toBeNull()
})

test('only sources of the teams package itself give way to the managed one', () => {
  // Names that merely begin like the package, and entries without a usable source, must survive in
  // their order.
  const others = [
    'npm:@lumbrack/vell-agent-teams-extra',
    'npm:@lumbrack/vell-agent-teams-extra@1.0.0',
    { source: 'npm:other', filter: [] },
    7,
  ]
  // Covers a pinned version, a record with spaces and capitals, a git address known by its
  // repository path, a Windows path and a duplicate of the managed source.
  const own = [
    `${MANAGED}@1.2.0`,
    { source: ` ${MANAGED.toUpperCase()} ` },
    'git:vell.example/lumbrack/vell-agent-teams.git#main',
    'C:\\npm\\node_modules\\@lumbrack\\vell-agent-teams',
    MANAGED,
    MANAGED,
  ]
  const settings = { packages: [...own, ...others], theme: 'dark' }
  expect(withTeamPackage(settings, 'lumbrack/vell-agent-teams')).toEqual({
    packages: [...others, MANAGED],
    theme: 'dark',
  })
  // A sole managed entry needs no rewrite, even when it isn't the last in the list.
  expect(withTeamPackage({ packages: [MANAGED, ...others] }, '')).toBeNull()
})

test('the agent’s settings keep their mode and their place behind a link', async () => {
  await ship('1.0.0')
  const real = join(dir, 'dotfiles', 'settings.json')
  mkdirSync(dirname(real), { recursive: true })
  mkdirSync(agentDir)
  writeFileSync(real, '{"theme":"dark"}')
  chmodSync(real, 0o600)
  // The agent's file is a link here, so the write has to change the file behind it and leave the
  // link in place.
  symlinkSync(real, join(agentDir, 'settings.json'))
  await newService().initialize()
  expect(JSON.parse(readFileSync(real, 'utf8'))).toEqual({ theme: 'dark', packages: [MANAGED] })
  // The mask drops the file type and leaves the permission bits.
  expect(statSync(real).mode & 0o777).toBe(0o600)
  expect(lstatSync(join(agentDir, 'settings.json')).isSymbolicLink()).toBe(true)

  // Valid JSON but no object: readSettings throws before the write, and initialize reports that
  // beside a package that works.
  writeFileSync(real, '[]')
  const { phase, error } = await newService().initialize()
  expect([phase, error]).toEqual([
    'installed',
    'could not update Vell settings: settings.json is not a JSON object',
  ])
  expect(readFileSync(real, 'utf8')).toBe('[]')
})
