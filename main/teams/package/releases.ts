/*
 * Finds the newest release of the teams package and downloads its archive. The code host is asked
 * first and the registry only when that gave no release; both lookups turn their failures into
 * null. The download throws instead, and hands out the bytes only after their digest was found in
 * the registry's manifest. All addresses come from the publisher that the caller passes in.
 */
import { createHash } from 'node:crypto'
import { isRecord } from '../../../shared/values'
import { isNewerVersion } from '../../agent/versions'
import { appLog } from '../../base/app-log'
import { isString } from '../../base/arguments'
import { BodyTooLargeError, fetchBytes, fetchText } from '../../base/fetch-text'
import { TEAM_PACKAGE_NAME } from './package-files'

const LOOKUP = { timeoutMs: 8000, maxBytes: 8 * 1024 * 1024 }
const DOWNLOAD = { timeoutMs: 60_000, maxBytes: 64 * 1024 * 1024 }
/**
 * Three numbers, then optionally a suffix after a hyphen or plus: 1.2.0 and 1.2.0-beta.1 pass, 1.2
 * and release-5 don't.
 */
const VERSION = /^\d+\.\d+\.\d+(?:[-+].*)?$/

/** Where the package is published; what is empty is never asked. */
export interface Publisher {
  /** The package's page at its code host. */
  repository: string
  /** The code host's interface for programs. */
  codeHostApi: string
  /**
   * Written without a slash at the end, since registryUrl puts one before the package name.
   */
  registry: string
}

/**
 * For a build that ships the published package to fill in. Whoever owns its name in another
 * registry would run code here.
 */
export const PUBLISHER: Publisher = { repository: '', codeHostApi: '', registry: '' }

/**
 * The version has no leading v, and the url is the page about the release, not its archive.
 */
export interface TeamPackageRelease {
  version: string
  url: string
}

/** The package's owner and name at the code host. */
export const repositoryPathOf = ({ repository }: Publisher): string =>
  repository && new URL(repository).pathname.replace(/^\/|\/$/g, '')

const releasePage = ({ repository }: Publisher, tag: string) => `${repository}/releases/tag/${tag}`

/** The newest finished release of the code host's list. */
export function pickLatestTeamRelease(
  payload: unknown,
  publisher: Publisher,
): TeamPackageRelease | null {
  let latest: TeamPackageRelease | null = null
  // A payload that is no list, such as an error object, leads to null.
  for (const entry of Array.isArray(payload) ? payload : []) {
    if (!isRecord(entry) || entry.draft === true || entry.prerelease === true) continue
    const tag = isString(entry.tag_name) ? entry.tag_name : ''
    const version = tag.replace(/^v/, '')
    // The first valid version is taken and a later one only if it is newer, so the order of the
    // list doesn't matter: 1.9.0 followed by 2.0.0 gives 2.0.0.
    if (!VERSION.test(version) || (latest && !isNewerVersion(version, latest.version))) continue
    latest = {
      version,
      url: isString(entry.html_url) ? entry.html_url : releasePage(publisher, tag),
    }
  }
  return latest
}

/**
 * Refusals, network errors and unreadable JSON are logged and end in null, which lets
 * fetchLatestRelease go on to the registry.
 */
async function askCodeHost(publisher: Publisher): Promise<TeamPackageRelease | null> {
  const { codeHostApi } = publisher
  if (!codeHostApi) return null
  try {
    const path = `/repos/${repositoryPathOf(publisher)}/releases?per_page=10`
    const { status, text } = await fetchText(codeHostApi + path, {
      ...LOOKUP,
      headers: { accept: 'application/vnd.github+json', 'user-agent': 'Vell-Corvane' },
    })
    if (text !== null) return pickLatestTeamRelease(JSON.parse(text), publisher)
    appLog.warn('teams', `Release check answered ${status}`)
  } catch (error) {
    appLog.warn('teams', 'Release check failed', error)
  }
  return null
}

/**
 * The slash in the scoped name is encoded, so that scope and name form one segment of the path.
 */
const registryUrl = ({ registry }: Publisher, path: string) =>
  `${registry}/${TEAM_PACKAGE_NAME.replace('/', '%2f')}/${path}`

/**
 * The version goes into the path as it is, so a caller encodes it first. A manifest that is absent
 * or no object becomes an empty record, which callers can destructure.
 */
async function readManifest(publisher: Publisher, version: string) {
  const { text } = await fetchText(registryUrl(publisher, version), {
    ...LOOKUP,
    headers: { accept: 'application/json' },
  })
  const manifest: unknown = text === null ? null : JSON.parse(text)
  return isRecord(manifest) ? manifest : {}
}

async function askRegistry(publisher: Publisher): Promise<TeamPackageRelease | null> {
  if (!publisher.registry) return null
  try {
    const { version } = await readManifest(publisher, 'latest')
    if (!isString(version) || !VERSION.test(version)) return null
    return { version, url: releasePage(publisher, `v${version}`) }
  } catch {
    return null
  }
}

export const fetchLatestRelease = async (
  publisher: Publisher,
): Promise<TeamPackageRelease | null> =>
  (await askCodeHost(publisher)) ?? (await askRegistry(publisher))

/** The archive of a version, which has the digest that the registry publishes for it. */
export async function downloadTarball(publisher: Publisher, version: string): Promise<Buffer> {
  // The registry is needed even for a release found at the code host, because both the archive and
  // its digest come from there.
  if (!publisher.registry) {
    throw new Error('could not reach the vell-agent-teams repository or registry')
  }
  // The file name leaves out the scope, as in vell-agent-teams-1.2.0.tgz.
  const name = TEAM_PACKAGE_NAME.split('/').at(-1)
  const url = registryUrl(publisher, `-/${name}-${encodeURIComponent(version)}.tgz`)
  const { status, bytes } = await fetchBytes(url, {
    ...DOWNLOAD,
    headers: { accept: 'application/octet-stream' },
  }).catch((error) => {
    if (error instanceof BodyTooLargeError) throw new Error('downloaded package is too large')
    throw error
  })
  if (!bytes) throw new Error(`download answered ${status} for ${url}`)
  if (bytes.length === 0) throw new Error('downloaded package is empty')

  const { dist } = await readManifest(publisher, encodeURIComponent(version))
  // The integrity field can hold several digests separated by spaces, and one match is enough.
  // Without the field the list is empty and the check below fails.
  const published = isRecord(dist) && isString(dist.integrity) ? dist.integrity.split(/\s+/) : []
  const digest = createHash('sha512').update(bytes).digest('base64')
  if (!published.includes(`sha512-${digest}`)) {
    throw new Error('downloaded package failed its integrity check')
  }
  return bytes
}
