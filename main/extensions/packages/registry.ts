import type { PackageUpdate } from '../../../shared/types/extensions'
import { parseRecord } from '../../../shared/values'
import { isNewerVersion } from '../../agent/versions'
import { isString } from '../../base/arguments'
import { fetchText } from '../../base/fetch-text'
import { mapWithConcurrency } from '../../base/map-with-concurrency'
import type { RegistryQuery } from './sources'

const REGISTRY_VARIABLE = 'VELL_DESKTOP_NPM_REGISTRY'
const PUBLIC_REGISTRY = 'https://registry.npmjs.org'
const REGISTRY_TIMEOUT_MS = 8000
/** Longer ones npm itself refuses. */
const MAX_VERSION_LENGTH = 256
const MAX_MANIFEST_BYTES = 4 * 1024 * 1024
/** More than anybody has installed; a list that means harm has more. */
const MAX_LOOKUPS_AT_ONCE = 50

export interface UpdateCandidate {
  source: string
  query: RegistryQuery
  installedVersion: string
}

function registryVersionUrl({ name, tag }: RegistryQuery): string {
  const base = (process.env[REGISTRY_VARIABLE] || PUBLIC_REGISTRY).replace(/\/+$/, '')
  return `${base}/${name.replace('/', '%2f')}/${encodeURIComponent(tag)}`
}

async function fetchRegistryVersion(query: RegistryQuery): Promise<string | null> {
  try {
    const { text } = await fetchText(registryVersionUrl(query), {
      headers: { accept: 'application/json' },
      timeoutMs: REGISTRY_TIMEOUT_MS,
      maxBytes: MAX_MANIFEST_BYTES,
    })
    const version = parseRecord(text ?? '')?.version
    return isString(version) && version.length <= MAX_VERSION_LENGTH ? version : null
  } catch {
    return null
  }
}

/** Those for which the registry has something newer; what can't be looked up is left out. */
export async function findPackageUpdates(candidates: UpdateCandidate[]): Promise<PackageUpdate[]> {
  const latest = await mapWithConcurrency(candidates, MAX_LOOKUPS_AT_ONCE, ({ query }) =>
    fetchRegistryVersion(query),
  )
  return candidates.flatMap(({ source, installedVersion }, index) => {
    const latestVersion = latest[index]
    return latestVersion && isNewerVersion(latestVersion, installedVersion)
      ? { source, installedVersion, latestVersion }
      : []
  })
}
