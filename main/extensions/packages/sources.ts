import { isNpmName, NPM_SOURCE_PREFIX } from '../../../shared/extensions/npm-names'

const LATEST_TAG = 'latest'
const ANY_VERSION_RANGE = '*'
const DIST_TAG_PATTERN = /^[a-z][\w.-]*$/i
const FLOATING_RANGE_PATTERN = /^[\^~]\d/
const GITHUB_SOURCE = /(?:^|[^\w.-])github\.com\/([^/]+)\/([^/@]+)/
const MAX_PACKAGE_SPEC_LENGTH = 200
const PACKAGE_SPEC_PATTERN = /^[A-Za-z0-9@][A-Za-z0-9@/._:+-]*$/

/** What to ask the registry about an installed package. */
export interface RegistryQuery {
  name: string
  tag: string
  /** Stood before the name where it was installed from, and has to again. */
  specPrefix: string
}

/** Such a text is never taken for an option of the agent's command line. */
export const isValidPackageSpec = (spec: string): boolean =>
  spec.length <= MAX_PACKAGE_SPEC_LENGTH && PACKAGE_SPEC_PATTERN.test(spec)

export function extractPackageName(source: string): string {
  if (source.startsWith(NPM_SOURCE_PREFIX)) return splitNameAndVersion(withoutPrefix(source)).name
  const [, owner, repo] = GITHUB_SOURCE.exec(source) ?? []
  return owner && repo ? `${owner}/${repo}` : source.slice(source.lastIndexOf('/') + 1)
}

export function extractVersion(source: string): string | null {
  const last = source.slice(source.lastIndexOf('/') + 1)
  const at = last.indexOf('@')
  // The scope of a package stands before a slash.
  return at < 0 ? null : last.slice(at + 1) || null
}

const withoutPrefix = (source: string) => source.slice(NPM_SOURCE_PREFIX.length)

function splitNameAndVersion(text: string): { name: string; version: string } {
  const at = text.indexOf('@', 1)
  return at < 0
    ? { name: text, version: '' }
    : { name: text.slice(0, at), version: text.slice(at + 1) }
}

/** An exact version or a range was chosen on purpose: nothing is newer than that. */
function distTagFor(version: string): string | null {
  if (!version) return LATEST_TAG
  return DIST_TAG_PATTERN.test(version) ? version : null
}

function toQuery(name: string, tag: string | null, specPrefix: string): RegistryQuery | null {
  return isNpmName(name) && tag ? { name, tag, specPrefix } : null
}

export function vellRegistryQuery(source: string): RegistryQuery | null {
  if (!source.startsWith(NPM_SOURCE_PREFIX)) return null
  const { name, version } = splitNameAndVersion(withoutPrefix(source))
  return toQuery(name, distTagFor(version), '')
}

/** From what the manifest of the variant's plugins says of the plugin. */
export function qorRegistryQuery(plugin: string, spec: unknown): RegistryQuery | null {
  if (typeof spec !== 'string') return null
  const isAlias = spec.startsWith(NPM_SOURCE_PREFIX)
  const { name, version } = isAlias
    ? splitNameAndVersion(withoutPrefix(spec))
    : { name: plugin, version: spec }
  const isFloating = version === ANY_VERSION_RANGE || FLOATING_RANGE_PATTERN.test(version)
  const tag = isFloating ? LATEST_TAG : distTagFor(version)
  return toQuery(name, tag, isAlias ? NPM_SOURCE_PREFIX : '')
}

/** Its name in the registry; none for a plugin that came from a repository, an archive or a folder. */
export function qorNpmName(plugin: string, spec: unknown): string | null {
  if (typeof spec !== 'string') return plugin
  if (spec.startsWith(NPM_SOURCE_PREFIX)) return extractPackageName(spec)
  return /[:/]/.test(spec) ? null : plugin
}
