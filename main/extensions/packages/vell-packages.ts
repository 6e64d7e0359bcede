import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { InstalledPackage } from '../../../shared/types/extensions'
import { isRecord, toText } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { readJsonRecord } from '../../base/outside-file'
import type { UpdateCandidate } from './registry'
import { extractPackageName, extractVersion, vellRegistryQuery } from './sources'

/** A list that means harm holds more; each one is a row to draw. */
const MAX_LISTED = 1000

interface PackageScope {
  scope: 'global' | 'project'
  settingsPath: string
  npmRoot: string
}

function vellPackageScopes(cwd: string, home: string): PackageScope[] {
  const inFolder = (scope: PackageScope['scope'], folder: string) => ({
    scope,
    settingsPath: join(folder, 'settings.json'),
    npmRoot: join(folder, 'npm'),
  })
  return [inFolder('global', join(home, '.vell', 'agent')), inFolder('project', join(cwd, '.vell'))]
}

function toInstalled(entry: unknown, { settingsPath, scope }: PackageScope): InstalledPackage {
  const isSource = isString(entry) || (typeof entry === 'object' && entry !== null)
  const source = toText(
    isSource && !isString(entry) ? (entry as { source?: unknown }).source : entry,
  )
  return {
    name: isSource ? extractPackageName(source) : 'unknown',
    source,
    type: 'package',
    version: isSource ? extractVersion(source) : null,
    path: settingsPath,
    scope,
  }
}

async function readPackagesFromSettings(scope: PackageScope): Promise<InstalledPackage[]> {
  const { packages } = await readJsonRecord(scope.settingsPath)
  const entries = Array.isArray(packages) ? packages.slice(0, MAX_LISTED) : []
  return entries.map((entry) => toInstalled(entry, scope))
}

export async function listVellPackages(cwd: string, home: string): Promise<InstalledPackage[]> {
  const scopes = vellPackageScopes(cwd, home)
  return (await Promise.all(scopes.map(readPackagesFromSettings))).flat()
}

/**
 * While npm replaces a package, the old one lies beside it under a name of its own. There it stays
 * when npm is killed; the new one is then incomplete, and only npm's list tells what was finished.
 */
async function installedVersion(npmRoot: string, name: string): Promise<unknown> {
  const modules = join(npmRoot, 'node_modules')
  const folder = join(modules, name)
  const beside = await readdir(dirname(folder)).catch(() => [])
  if (!beside.some((other) => other.startsWith(`.${basename(folder)}-`))) {
    return (await readJsonRecord(join(folder, 'package.json'))).version
  }
  const { packages } = await readJsonRecord(join(modules, '.package-lock.json'))
  const entry = isRecord(packages) && packages[`node_modules/${name}`]
  return isRecord(entry) ? entry.version : undefined
}

/** The packages from npm that follow a tag, with the version that lies on the disk. */
export async function vellUpdateCandidates(cwd: string, home: string): Promise<UpdateCandidate[]> {
  const candidates: UpdateCandidate[] = []
  for (const scope of vellPackageScopes(cwd, home)) {
    for (const { source } of await readPackagesFromSettings(scope)) {
      const query = vellRegistryQuery(source)
      if (!query) continue
      const version = await installedVersion(scope.npmRoot, query.name)
      if (isString(version)) candidates.push({ source, query, installedVersion: version })
    }
  }
  return candidates
}
