import { webcrypto } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import { APP_RELEASE_PATTERN } from '../install-layout'

const VELL_AGENT_BUNDLE_DIR_NAME = 'vell-agent'
const BUNDLE_MANIFEST = 'bundle.json'
const VELL_AGENT_REPOSITORY = 'https://vell.example/vell-coding-agent'
const MAX_ARCHIVE_BYTES = 512 * 1024 * 1024

/** What the build writes beside an archive that ships with the application. */
interface BundleManifest {
  version: string
  /** Relative to the manifest's folder. */
  tarball: string
  repository?: string
  sha256?: string
}

export interface Bundle {
  version: string
  tarballPath: string
  repository: string | null
  sha256: string | null
}

export interface BundledVellPackage extends Bundle {
  repository: string
}

function readManifest(path: string): Partial<Record<keyof BundleManifest, unknown>> | null {
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : null)

/** The archive that a folder's manifest names, when it is there and lies in that folder. */
export function readBundle(folder: string): Bundle | null {
  const dir = resolve(folder)
  const manifest = readManifest(join(dir, BUNDLE_MANIFEST))
  const version = textOf(manifest?.version)?.replace(/^v/, '')
  const tarball = textOf(manifest?.tarball)
  if (!version || !tarball) return null
  const tarballPath = resolve(dir, tarball)
  if (!tarballPath.startsWith(dir + sep) || !existsSync(tarballPath)) return null
  return {
    version,
    tarballPath,
    repository: textOf(manifest?.repository),
    sha256: textOf(manifest?.sha256),
  }
}

/** Web Crypto hashes off the main thread, unlike `createHash`. */
const sha256Of = async (bytes: Uint8Array): Promise<string> =>
  Buffer.from(await webcrypto.subtle.digest('SHA-256', bytes)).toString('hex')

export async function readBundledArchive({ tarballPath, sha256 }: Bundle): Promise<Buffer> {
  if ((await stat(tarballPath)).size > MAX_ARCHIVE_BYTES) {
    throw new Error('bundled package is too large')
  }
  const archive = await readFile(tarballPath)
  if (sha256 && (await sha256Of(archive)) !== sha256) {
    throw new Error('bundled package failed its integrity check')
  }
  return archive
}

/** The agent release that ships in a resources folder, when there is a usable one. */
export function readBundledVellPackage(resourcesDir: string): BundledVellPackage | null {
  const bundle = readBundle(join(resourcesDir, VELL_AGENT_BUNDLE_DIR_NAME))
  // The version becomes the name of a folder.
  if (!bundle || !APP_RELEASE_PATTERN.test(bundle.version)) return null
  return { ...bundle, repository: bundle.repository ?? VELL_AGENT_REPOSITORY }
}

export function findBundledVellPackage(resourcesDirs: string[]): BundledVellPackage | null {
  for (const dir of resourcesDirs) {
    const bundled = readBundledVellPackage(dir)
    if (bundled) return bundled
  }
  return null
}
