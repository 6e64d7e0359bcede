/*
 * Makes the agent's settings.json name the teams package once, by its managed npm source. The
 * settings are read, a changed copy is computed, and the file is written only if something
 * differs. Settings that can't be parsed throw before the write, so the user's file stays as it
 * was.
 */
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord, messageOf, parseJson } from '../../../shared/values'
import { appLog } from '../../base/app-log'
import { readIfThere } from '../../base/exists'
import { writeUserFile } from '../../base/user-file'
import { TEAM_PACKAGE_NAME } from './package-files'

const MANAGED_SOURCE = `npm:${TEAM_PACKAGE_NAME}`

type Settings = Record<string, unknown>

/**
 * An entry is either the source itself or a record that holds it under source.
 */
const sourceOf = (entry: unknown): unknown => (isRecord(entry) ? entry.source : entry)

/** Whether a package source is the teams package: in any version, from anywhere. */
function isTeamPackageSource(source: unknown, repositoryPath: string): boolean {
  if (typeof source !== 'string') return false
  const path = source.trim().replaceAll('\\', '/')
  return [TEAM_PACKAGE_NAME, repositoryPath].some(
    (name) => name && new RegExp(`(^|[/:])${name}(\\.git)?([@#?/]|$)`, 'i').test(path),
  )
}

/** The settings with the managed package as their only teams package; null when they are so. */
export function withTeamPackage(settings: Settings, repositoryPath: string): Settings | null {
  const packages = Array.isArray(settings.packages) ? settings.packages : []
  const isOurs = (entry: unknown) => isTeamPackageSource(sourceOf(entry), repositoryPath)
  const [own, ...others] = packages.filter(isOurs)
  // Only a single entry in exactly the managed form needs no change; a pinned version or a second
  // copy leads to a rewrite.
  if (own === MANAGED_SOURCE && others.length === 0) return null
  return {
    ...settings,
    packages: [...packages.filter((entry) => !isOurs(entry)), MANAGED_SOURCE],
  }
}

async function readSettings(path: string): Promise<Settings> {
  const text = await readIfThere(path)
  // No file counts as empty settings, so pinning creates it.
  if (text === null) return {}
  let settings: unknown
  try {
    settings = parseJson(text)
  } catch (error) {
    throw new Error(`settings.json is not valid JSON (${messageOf(error)})`)
  }
  if (!isRecord(settings)) throw new Error('settings.json is not a JSON object')
  return settings
}

/** Makes the agent load the package that we keep for it. */
export async function pinTeamPackage(agentDir: string, repositoryPath: string): Promise<void> {
  const path = join(agentDir, 'settings.json')
  const settings = withTeamPackage(await readSettings(path), repositoryPath)
  if (!settings) return
  await mkdir(dirname(path), { recursive: true })
  await writeUserFile(path, `${JSON.stringify(settings, null, 2)}\n`)
  appLog.info('teams', `Pinned ${TEAM_PACKAGE_NAME} to the managed npm source in settings.json`)
}
