import { createHash } from 'node:crypto'
import { lstat, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { t } from '../../../shared/i18n'
import type { VerdaneSkillStatus } from '../../../shared/types/extensions'
import { isRecord } from '../../../shared/values'
import { isString } from '../../base/arguments'
import { inTurn } from '../../base/in-turn'

const VERDANE_SKILL_NAME = 'verdane-ai'
export const VERDANE_SKILL_VERSION = 'v0.5.7'
const SKILL_REPOSITORY_RAW_BASE = 'https://skills.verdane.example/verdane-ai/skills'
const INSTALL_MARKER_FILE = '.vell-desktop-install.json'
const INSTALLED_BY = 'vell-desktop'
const DOWNLOAD_TIMEOUT_MS = 30_000
const MAX_SKILL_FILE_BYTES = 1024 * 1024

interface SkillFile {
  name: string
  sha256: string
}

/** The digests are those of the practice site's copies, until the published files can be had. */
export const VERDANE_SKILL_FILES: SkillFile[] = [
  { name: 'SKILL.md', sha256: '67354ef60b07e4ac44d984f5c6ed22bf3f5608eabc91169340c7a8ce209289af' },
  { name: 'LICENSE', sha256: '5fa9fbf38aab7a484a894880f411ce846ad06a62d6a276d47157b829ddde1cba' },
]

const agentsDir = (home: string) => join(home, '.agents')
const verdaneSkillDir = (home: string) => join(agentsDir(home), 'skills', VERDANE_SKILL_NAME)
const stagingDir = (home: string) =>
  join(agentsDir(home), `.vell-desktop-staging-${VERDANE_SKILL_NAME}`)
const replacedDir = (home: string) =>
  join(agentsDir(home), `.vell-desktop-replaced-${VERDANE_SKILL_NAME}`)

const verdaneSkillFileUrl = (fileName: string) =>
  `${SKILL_REPOSITORY_RAW_BASE}/${VERDANE_SKILL_VERSION}/skills/${VERDANE_SKILL_NAME}/${fileName}`

async function readInstallMarker(dir: string): Promise<{ version: string } | null> {
  try {
    const marker: unknown = JSON.parse(await readFile(join(dir, INSTALL_MARKER_FILE), 'utf8'))
    if (!isRecord(marker) || marker.installedBy !== INSTALLED_BY) return null
    return isString(marker.version) ? { version: marker.version } : null
  } catch {
    return null
  }
}

/** A link leads to somebody else's copy, whatever that holds. */
const kindOf = async (path: string): Promise<'folder' | 'other' | null> => {
  const entry = await lstat(path).catch(() => null)
  return entry && (entry.isDirectory() ? 'folder' : 'other')
}

export async function getVerdaneSkillStatus(home = homedir()): Promise<VerdaneSkillStatus> {
  const directory = verdaneSkillDir(home)
  const kind = await kindOf(directory)
  const marker = kind === 'folder' ? await readInstallMarker(directory) : null
  return {
    state: marker ? 'installed' : kind ? 'installed-elsewhere' : 'not-installed',
    installedVersion: marker?.version ?? null,
    pinnedVersion: VERDANE_SKILL_VERSION,
    directory,
  }
}

function refuseForeignCopy({ state, directory }: VerdaneSkillStatus): void {
  if (state === 'installed-elsewhere') {
    throw new Error(t('errors.verdane.skillInstalledElsewhere', { directory }))
  }
}

async function downloadVerified({ name, sha256 }: SkillFile, fetchImpl: typeof fetch) {
  const response = await fetchImpl(verdaneSkillFileUrl(name), {
    signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS),
  })
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(
      t('errors.verdane.skillDownloadFailed', { file: name, status: response.status }),
    )
  }
  const hash = createHash('sha256')
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.length
    // No file with the right digest is that long.
    if (size > MAX_SKILL_FILE_BYTES) break
    hash.update(chunk)
    chunks.push(chunk)
  }
  if (hash.digest('hex') !== sha256) {
    throw new Error(t('errors.verdane.skillChecksumMismatch', { file: name }))
  }
  return { name, bytes: Buffer.concat(chunks) }
}

/** Puts the new folder where the old one is, which comes back if that fails. */
async function swap(staged: string, directory: string, aside: string): Promise<void> {
  await rm(aside, { recursive: true, force: true })
  const hadOld = (await kindOf(directory)) !== null
  if (hadOld) await rename(directory, aside)
  try {
    await rename(staged, directory)
  } catch (error) {
    if (hadOld) await rename(aside, directory)
    throw error
  }
  await rm(aside, { recursive: true, force: true }).catch(() => {})
}

interface InstallOptions {
  homeDir?: string
  fetchImpl?: typeof fetch
  files?: SkillFile[]
}

async function install({
  homeDir = homedir(),
  fetchImpl = fetch,
  files = VERDANE_SKILL_FILES,
}: InstallOptions): Promise<VerdaneSkillStatus> {
  refuseForeignCopy(await getVerdaneSkillStatus(homeDir))
  const downloaded = await Promise.all(files.map((file) => downloadVerified(file, fetchImpl)))
  const marker = { installedBy: INSTALLED_BY, version: VERDANE_SKILL_VERSION }
  const staged = stagingDir(homeDir)
  const directory = verdaneSkillDir(homeDir)
  await rm(staged, { recursive: true, force: true })
  try {
    await mkdir(staged, { recursive: true })
    for (const { name, bytes } of downloaded) await writeFile(join(staged, name), bytes)
    await writeFile(join(staged, INSTALL_MARKER_FILE), `${JSON.stringify(marker, null, 2)}\n`)
    await mkdir(dirname(directory), { recursive: true })
    // It may have come from elsewhere while we downloaded.
    refuseForeignCopy(await getVerdaneSkillStatus(homeDir))
    await swap(staged, directory, replacedDir(homeDir))
  } catch (error) {
    await rm(staged, { recursive: true, force: true }).catch(() => {})
    throw error
  }
  return getVerdaneSkillStatus(homeDir)
}

async function remove(home: string): Promise<VerdaneSkillStatus> {
  const status = await getVerdaneSkillStatus(home)
  refuseForeignCopy(status)
  if (status.state === 'installed') await rm(status.directory, { recursive: true })
  return getVerdaneSkillStatus(home)
}

/** One change of the folder at a time. */
const changeInTurn = inTurn()

export const installVerdaneSkill = (options: InstallOptions = {}): Promise<VerdaneSkillStatus> =>
  changeInTurn(() => install(options))

export const removeVerdaneSkill = (home = homedir()): Promise<VerdaneSkillStatus> =>
  changeInTurn(() => remove(home))
