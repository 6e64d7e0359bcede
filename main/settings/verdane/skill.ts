import { createHash } from 'node:crypto'
import { lstat, mkdir, rm, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { t } from '../../../shared/i18n'
import { inTurn } from '../../../shared/in-turn'
import type { VerdaneSkillStatus } from '../../../shared/types/extensions'
import { isString } from '../../base/arguments'
import { BodyTooLargeError, fetchBytes } from '../../base/fetch-text'
import { readJsonRecord } from '../../base/outside-file'
import { swapFolder } from '../../base/swap-folder'

const VERDANE_SKILL_NAME = 'verdane-ai'
const VERDANE_SKILL_VERSION = 'v0.5.7'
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
const VERDANE_SKILL_FILES: SkillFile[] = [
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

/** Null for a folder that we did not make. */
async function readInstalledVersion(dir: string): Promise<string | null> {
  const { installedBy, version } = await readJsonRecord(join(dir, INSTALL_MARKER_FILE))
  return installedBy === INSTALLED_BY && isString(version) ? version : null
}

/** A link leads to somebody else's copy, whatever that holds. */
const kindOf = async (path: string): Promise<'folder' | 'other' | null> => {
  const entry = await lstat(path).catch(() => null)
  return entry && (entry.isDirectory() ? 'folder' : 'other')
}

export async function getVerdaneSkillStatus(home = homedir()): Promise<VerdaneSkillStatus> {
  const directory = verdaneSkillDir(home)
  const kind = await kindOf(directory)
  const installedVersion = kind === 'folder' ? await readInstalledVersion(directory) : null
  const foreign = kind ? 'installed-elsewhere' : 'not-installed'
  return {
    state: installedVersion === null ? foreign : 'installed',
    installedVersion,
    pinnedVersion: VERDANE_SKILL_VERSION,
    directory,
  }
}

function refuseForeignCopy({ state, directory }: VerdaneSkillStatus): void {
  if (state === 'installed-elsewhere') {
    throw new Error(t('errors.verdane.skillInstalledElsewhere', { directory }))
  }
}

async function downloadVerified({ name, sha256 }: SkillFile) {
  const mismatch = () => new Error(t('errors.verdane.skillChecksumMismatch', { file: name }))
  const url = verdaneSkillFileUrl(name)
  const { status, bytes } = await fetchBytes(url, {
    timeoutMs: DOWNLOAD_TIMEOUT_MS,
    maxBytes: MAX_SKILL_FILE_BYTES,
  }).catch((cause) => {
    if (cause instanceof BodyTooLargeError) throw mismatch()
    // Without a network it says "fetch failed" and no more.
    if (!(cause instanceof TypeError)) throw cause
    throw new Error(t('errors.theme.hostUnreachable', { host: new URL(url).host }), { cause })
  })
  if (!bytes) throw new Error(t('errors.verdane.skillDownloadFailed', { file: name, status }))
  if (createHash('sha256').update(bytes).digest('hex') !== sha256) throw mismatch()
  return { name, bytes }
}

async function install(home: string): Promise<VerdaneSkillStatus> {
  refuseForeignCopy(await getVerdaneSkillStatus(home))
  const downloaded = await Promise.all(VERDANE_SKILL_FILES.map(downloadVerified))
  const marker = { installedBy: INSTALLED_BY, version: VERDANE_SKILL_VERSION }
  const staged = stagingDir(home)
  const replaced = replacedDir(home)
  const directory = verdaneSkillDir(home)
  const clear = (folder: string) => rm(folder, { recursive: true, force: true })
  await clear(staged)
  try {
    await mkdir(staged, { recursive: true })
    for (const { name, bytes } of downloaded) await writeFile(join(staged, name), bytes)
    await writeFile(join(staged, INSTALL_MARKER_FILE), `${JSON.stringify(marker, null, 2)}\n`)
    await mkdir(dirname(directory), { recursive: true })
    await clear(replaced)
    // It may have come from elsewhere while we downloaded.
    refuseForeignCopy(await getVerdaneSkillStatus(home))
    swapFolder(staged, directory, replaced)
  } catch (error) {
    await clear(staged).catch(() => {})
    throw error
  }
  await clear(replaced).catch(() => {})
  return getVerdaneSkillStatus(home)
}

async function remove(home: string): Promise<VerdaneSkillStatus> {
  const status = await getVerdaneSkillStatus(home)
  refuseForeignCopy(status)
  if (status.state === 'installed') await rm(status.directory, { recursive: true })
  return getVerdaneSkillStatus(home)
}

/** One change of the folder at a time. */
const changeInTurn = inTurn()

export const installVerdaneSkill = (home = homedir()): Promise<VerdaneSkillStatus> =>
  changeInTurn(() => install(home))

export const removeVerdaneSkill = (home = homedir()): Promise<VerdaneSkillStatus> =>
  changeInTurn(() => remove(home))
