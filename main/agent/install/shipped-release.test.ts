/*
 * Exercises the path mapping, unpacking, manifest reading and install service against real folders
 * on disk. Archives are assembled by hand in memory, so a header can claim things that an ordinary
 * tar tool would not write. Every test gets a fresh `dir`: `ship` puts a bundle under `resources`,
 * `service` installs from there into `install`, and the assertions then look at what lies on disk.
 */
import { createHash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { beforeEach, describe, expect, test } from 'vitest'
import { VELL_CLI_REL } from '../install-layout'
import { readBundledVellPackage } from './bundle-manifest'
import { archivePathForInstall, extractTarGz } from './extract-archive'
import { VellPackageService } from './shipped-release'

interface Item {
  name: string
  data?: string
  type?: string
  mode?: number
  /** What the header claims, when that differs from the data. */
  size?: number
}

/**
 * Fills in only the header fields that `readTarEntries` uses and leaves out the checksum, which it
 * does not verify. The name has 100 bytes before the mode overwrites it, so longer ones need an
 * `L` entry. The outer modulo keeps full blocks from being padded: 5 bytes get 507 more, 512 bytes
 * get none.
 */
function tarItem({ name, data = '', type = '0', mode = 0, size }: Item): Buffer {
  const content = Buffer.from(data)
  const header = Buffer.alloc(512)
  header.write(name, 0)
  header.write(mode.toString(8), 100)
  header.write((size ?? content.length).toString(8), 124)
  header.write(type, 156)
  const padding = Buffer.alloc((512 - (content.length % 512)) % 512)
  return Buffer.concat([header, content, padding])
}
/**
 * No closing zero blocks are added; the reader also stops when less than one block is left.
 */
const archive = (...items: Item[]) => gzipSync(Buffer.concat(items.map(tarItem)))

let dir: string
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'shipped-'))
})

test.each([
  ['package/../../x', null],
  ['package\\..\\..\\x', null],
  ['/etc/x', null],
  ['C:/x', null],
  ['package/', null],
  ['package/./a//b', 'a/b'],
  ['./package/a/../b', 'b'],
])('%s is written as %s', (name, path) => {
  expect(archivePathForInstall(name)).toBe(path)
})

describe('an archive', () => {
  test('writes files inside the target alone, whatever the archive asks for', async () => {
    // At 166 characters this does not fit the 100-byte name field, so it travels as the data of
    // the `L` entry and names the `package/cut` entry that follows.
    const long = `package/${'deep/'.repeat(30)}name.txt`
    const target = join(dir, 'target')
    const written = await extractTarGz(
      archive(
        { name: 'package/link', type: '2' },
        { name: 'package/../../escape', data: 'x' },
        { name: 'global', type: 'g', data: '20 path=package/all\n' },
        { name: 'package/run.sh', data: 'run', mode: 0o755 },
        { name: 'long', type: 'L', data: `${long}\0` },
        { name: 'package/cut', data: 'long' },
        { name: 'pax', type: 'x', data: '22 path=package/päx\n' },
        { name: 'package/short', data: 'pax' },
        { name: 'package/plain', data: 'plain' },
        { name: 'package/twice', data: 'longer at first' },
        { name: 'package/twice', data: 'last' },
        { name: 'package/empty/', type: '5' },
      ),
      target,
    )
    // Five distinct files: `run.sh`, the long name, `päx`, `plain` and `twice`. The repeated name
    // counts once, the directory not at all.
    expect(written).toBe(5)
    // A sibling of `target` here would mean that an entry had climbed out of it.
    expect(readdirSync(dir)).toEqual(['target'])
    // `link` is missing because links are skipped, and `all` because a global header (`g`) renames
    // nothing.
    expect(readdirSync(target).sort()).toEqual(['deep', 'empty', 'plain', 'päx', 'run.sh', 'twice'])
    expect(readFileSync(join(target, long.slice(8)), 'utf8')).toBe('long')
    // The second text is shorter than the first, so leftover bytes of the first would show.
    expect(readFileSync(join(target, 'twice'), 'utf8')).toBe('last')
    expect(statSync(join(target, 'run.sh')).mode & 0o777).toBe(0o755)
  })

  test.each([
    ['tar entry is truncated', { name: 'package/b', data: 'b', size: 2000 }],
    ['tar entry is too large', { name: 'package/b', size: 256 * 1024 * 1024 + 1 }],
  ])('%s: nothing is written', async (message, bad) => {
    // The sound entry comes first: it would be on disk already if files were written while the
    // archive was still being read. In the truncated case the bad data starts at byte 1536 and
    // claims 2000 more, but the archive ends at 2048.
    const bytes = archive({ name: 'package/a', data: 'a' }, bad)
    await expect(extractTarGz(bytes, join(dir, 'target'))).rejects.toThrow(message)
    await expect(extractTarGz(Buffer.from('no'), join(dir, 'target'))).rejects.toThrow(
      'not a gzipped tar archive',
    )
    expect(readdirSync(dir)).toEqual([])
  })
})

const CLI_ITEM: Item = { name: `package/${VELL_CLI_REL}`, data: 'cli' }

/**
 * Returns the digest of the archive, for a manifest that wants to state it. A later call
 * overwrites the bundle of an earlier one.
 */
function ship(manifest: object, bytes = archive(CLI_ITEM)) {
  const bundle = join(dir, 'resources', 'vell-agent')
  mkdirSync(bundle, { recursive: true })
  writeFileSync(join(bundle, 'agent.tgz'), bytes)
  writeFileSync(join(bundle, 'bundle.json'), JSON.stringify(manifest))
  return createHash('sha256').update(bytes).digest('hex')
}

test.each([
  [{ version: 'v1.4.0', tarball: 'agent.tgz' }, '1.4.0'],
  [{ version: '../1.4.0', tarball: 'agent.tgz' }, undefined],
  [{ version: '1.4.0', tarball: '../../agent.tgz' }, undefined],
  [{ version: '1.4.0', tarball: 'missing.tgz' }, undefined],
  [[], undefined],
])('the manifest %j ships %s', (manifest, version) => {
  ship(manifest)
  // This is where `../../agent.tgz` leads from the bundle folder. As the file exists, that
  // manifest is refused for its path and not for a missing archive.
  writeFileSync(join(dir, 'agent.tgz'), '')
  expect(readBundledVellPackage(join(dir, 'resources'))?.version).toBe(version)
})

describe('installing', () => {
  const release = (name: string) => join(dir, 'install', 'releases', name)
  const put = (path: string) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, 'old')
  }
  // A new service for each call, so nothing is remembered between calls except what is on disk.
  const service = () =>
    new VellPackageService({
      resourcesDirs: () => [join(dir, 'resources')],
      installRoot: () => join(dir, 'install'),
      log: { info() {}, warn() {} },
    })

  test('replaces what is broken, old or left over, and nothing else', async () => {
    // The inner call runs first and yields the digest, then the outer one writes the same archive
    // again with a manifest that names it. Both archives must come out byte for byte the same.
    ship({ version: '1.4.0', tarball: 'agent.tgz', sha256: ship({}) })
    // A folder of the right version without the cli script counts as not installed, so it gets
    // replaced.
    put(join(release('1.4.0'), 'broken'))
    put(join(release('1.3.0'), VELL_CLI_REL))
    put(join(release('.staging-12345678'), 'half'))
    // Not named like a release, so the clean-up has to leave it alone.
    put(join(release('notes'), 'mine'))
    const stale = join(release('1.3.0'), VELL_CLI_REL)
    expect(service().appInstalledCopyIsStale(stale)).toBe(true)

    const status = await service().ensureInstalled()
    const cliPath = join(release('1.4.0'), VELL_CLI_REL)
    expect(status).toMatchObject({ installed: true, cliPath, error: null })
    expect(readdirSync(join(dir, 'install', 'releases')).sort()).toEqual(['1.4.0', 'notes'])
    expect(existsSync(join(release('1.4.0'), 'broken'))).toBe(false)
    expect(service().appInstalledCopyIsStale(cliPath)).toBe(false)
    expect(service().appInstalledCopyIsStale('/usr/lib/cli.js')).toBe(false)
  })

  test.each([
    ['failed its integrity check', { sha256: 'AB' }, undefined],
    ['has no @brannock/vell-coding-agent cli.js', {}, archive({ name: 'package/a', data: 'a' })],
  ])('a package that %s leaves everything as it was', async (message, extra, bytes) => {
    // Where `bytes` is undefined, the default archive is used, so that only the digest is wrong.
    ship({ version: '1.4.0', tarball: 'agent.tgz', ...extra }, bytes)
    put(join(release('1.3.0'), VELL_CLI_REL))
    const status = await service().ensureInstalled()
    expect(status.installed).toBe(false)
    expect(status.error).toContain(message)
    // The older release survives and no staging folder remains.
    expect(readdirSync(join(dir, 'install', 'releases'))).toEqual(['1.3.0'])
  })

  test('a build without an agent says where it looked', async () => {
    expect((await service().ensureInstalled()).error).toBe(
      `this build has no bundled @brannock/vell-coding-agent (looked in: ${join(dir, 'resources')})`,
    )
  })
})
