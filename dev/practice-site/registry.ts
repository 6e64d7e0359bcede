import { exec } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { create } from 'tar'
import { ROOT } from '../root'

const FOLDER = join(ROOT, 'dev/practice-site/packages')

export interface SamplePackage {
  name: string
  description: string
  author: string
  keywords: string[]
  /** Oldest first. */
  versions: string[]
}

const manifestOf = (folder: string, version: string) =>
  JSON.parse(readFileSync(join(FOLDER, folder, version, 'package.json'), 'utf8'))

const samples = readdirSync(FOLDER).map((folder) => {
  const versions = readdirSync(join(FOLDER, folder)).sort()
  return { folder, versions, ...manifestOf(folder, versions[0]!) } as SamplePackage & {
    folder: string
  }
})

export const SAMPLE_PACKAGES: SamplePackage[] = samples

/** The files as npm packs them; always the same bytes. */
async function pack(folder: string, version: string): Promise<Buffer> {
  const cwd = join(FOLDER, folder, version)
  const options = { gzip: true, portable: true, mtime: new Date(0), cwd, prefix: 'package' }
  const chunks: Buffer[] = []
  for await (const chunk of create(options, readdirSync(cwd).sort())) chunks.push(chunk)
  return Buffer.concat(chunks)
}

async function findUpstream(): Promise<string> {
  // Through a shell, since npm is a .cmd file on Windows.
  const { stdout } = await promisify(exec)('npm config get registry')
  return stdout.trim().replace(/\/$/, '')
}

/**
 * A registry of the sample packages; all others come from the one that npm is set up with. The
 * first version of each is out from the start, the newer ones once `releaseUpdates` is called.
 */
export async function startPracticeRegistry() {
  let areUpdatesOut = false
  let upstream: Promise<string> | undefined

  async function answer(path: string, origin: string): Promise<Buffer | object | undefined> {
    const sample = samples.find(({ name }) => path === name || path.startsWith(`${name}/`))
    if (!sample) return undefined
    const { name, folder } = sample
    const archive = /\/-\/(.+)\.tgz$/.exec(path)?.[1]
    const versions = areUpdatesOut ? sample.versions : sample.versions.slice(0, 1)
    if (archive && versions.includes(archive)) return pack(folder, archive)
    const latest = versions.at(-1)!
    if (path === `${name}/latest`) return manifestOf(folder, latest)
    const manifests = versions.map(async (version) => {
      const integrity = createHash('sha512')
        .update(await pack(folder, version))
        .digest('base64')
      const tarball = `${origin}/${name}/-/${version}.tgz`
      const dist = { tarball, integrity: `sha512-${integrity}` }
      return [version, { ...manifestOf(folder, version), dist }] as const
    })
    return {
      name,
      'dist-tags': { latest },
      versions: Object.fromEntries(await Promise.all(manifests)),
    }
  }

  const server = createServer(async (request, response) => {
    const url = request.url ?? '/'
    try {
      const found = await answer(decodeURIComponent(url.slice(1)), `http://${request.headers.host}`)
      if (found) response.end(Buffer.isBuffer(found) ? found : JSON.stringify(found))
      else {
        upstream ??= findUpstream()
        response.writeHead(302, { location: (await upstream) + url }).end()
      }
    } catch (error) {
      response.writeHead(500).end(String(error))
    }
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    releaseUpdates() {
      areUpdatesOut = true
    },
    async close() {
      if (!server.listening) return
      server.closeAllConnections()
      server.close()
      await once(server, 'close')
    },
  }
}
