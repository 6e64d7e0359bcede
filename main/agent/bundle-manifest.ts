import { existsSync, readFileSync } from 'node:fs'
import { join, resolve, sep } from 'node:path'
import { APP_RELEASE_PATTERN } from './install-layout'

const VELL_AGENT_BUNDLE_DIR_NAME = 'vell-agent'
const VELL_AGENT_BUNDLE_MANIFEST = 'bundle.json'
const VELL_AGENT_REPOSITORY = 'https://vell.example/vell-coding-agent'

/** What the build writes beside the agent's archive. */
interface VellBundleManifest {
  version: string
  /** Relative to the manifest's folder. */
  tarball: string
  repository?: string
  sha256?: string
}

export interface BundledVellPackage {
  version: string
  tarballPath: string
  repository: string
  sha256: string | null
}

function readManifest(path: string): Partial<Record<keyof VellBundleManifest, unknown>> | null {
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : null)

/** The agent release that ships in a resources folder, when there is a usable one. */
export function readBundledVellPackage(resourcesDir: string): BundledVellPackage | null {
  const dir = resolve(resourcesDir, VELL_AGENT_BUNDLE_DIR_NAME)
  const manifest = readManifest(join(dir, VELL_AGENT_BUNDLE_MANIFEST))
  const version = textOf(manifest?.version)?.replace(/^v/, '')
  const tarball = textOf(manifest?.tarball)
  // The version becomes the name of a folder.
  if (!version || !APP_RELEASE_PATTERN.test(version) || !tarball) return null
  const tarballPath = resolve(dir, tarball)
  if (!tarballPath.startsWith(dir + sep) || !existsSync(tarballPath)) return null
  return {
    version,
    tarballPath,
    repository: textOf(manifest?.repository) ?? VELL_AGENT_REPOSITORY,
    sha256: textOf(manifest?.sha256),
  }
}

export function findBundledVellPackage(resourcesDirs: string[]): BundledVellPackage | null {
  for (const dir of resourcesDirs) {
    const bundled = readBundledVellPackage(dir)
    if (bundled) return bundled
  }
  return null
}
