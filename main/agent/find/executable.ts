/*
 * Decides which agent file is to be started and how, from the configured path, the engine setting
 * and the places where agents are installed. `resolveVellBinary` settles the PATH first, then
 * follows one branch for the settings and lets `finish` shape the result. Finding nothing is a
 * normal result with `found: false`, which `describeVellResolutionFailure` turns into words. No
 * result is kept here, so each call searches anew and caching is up to the caller.
 */
import { join } from 'node:path'
import { type Translate, t } from '../../../shared/i18n'
import type { VellResolutionSource } from '../../../shared/types/agent'
import { VELL_AGENT_PACKAGE_NAME } from '../install-layout'
import {
  appInstalledVellLocations,
  commonLocations,
  findCliJsNear,
  npmGlobalPrefix,
  resolveFromPrefix,
  versionManagerPrefixes,
} from './locations'
import { firstExisting, pathsOf, type ResolutionProbes } from './probes'
import { resolveQorBinary, resolveQorOverride, resolveVerifiedQorBinary } from './qor'
import { isCmdShim, searchPath, whichInPath } from './search-path'

const VELL_NPM_INSTALL_COMMAND = `npm install -g ${VELL_AGENT_PACKAGE_NAME}`
const QOR_PACKAGE = '@qorvell/vell-coding-agent'
const QOR_BUN_INSTALL_COMMAND = `bun install -g ${QOR_PACKAGE}`

/**
 * `auto` tries qor after all places of vell, `vell` leaves qor out of that search, and `qor` never
 * reaches it.
 */
export type EngineSetting = 'auto' | 'vell' | 'qor'

/**
 * `useNode` and `needsShell` are never both true. When `found` is false, `source` is `fallback`.
 */
export interface VellResolution {
  /** The file to start; a bare name when nothing was found. */
  script: string
  useNode: boolean
  needsShell: boolean
  source: VellResolutionSource
  found: boolean
  /** The configured path, when it led to no agent. */
  rejectedOverride: string | null
  /** The PATH that the search used. */
  pathEnv: string
}

/**
 * Matches the bare name alone; `/bin/qor` is treated as a path.
 */
const isQorName = (value: string) => /^qor(\.exe)?$/i.test(value)

/** Normalises the configured path. Null means that the agent is searched for. */
export function normalizeOverride(raw: string | null | undefined, home: string): string | null {
  let value = raw?.trim() ?? ''
  // The closing quote must be the same as the opening one, and one pair is removed. `""` becomes
  // empty and so means a search.
  const quoted = /^(["'])(.*)\1$/s.exec(value)
  if (quoted) value = quoted[2]!.trim()
  if (!value || /^vell(\.cmd)?$/i.test(value)) return null
  if (value === '~') return home
  // `~/tools/vell` with the home `/h` gives `/h/tools/vell`. A form such as `~name/x` is left as
  // it is.
  if (/^~[/\\]/.test(value)) return join(home, value.slice(2))
  return value
}

interface Found {
  script: string
  source: VellResolutionSource
}

/** Resolves the configured path: a file is used as it is, a folder is searched for an agent. */
async function resolveVellOverride(
  probes: ResolutionProbes,
  override: string,
): Promise<string | null> {
  // Folders are handled first, so that a folder is never returned as the file to start.
  if (await probes.isDirectory(override)) return resolveFromPrefix(probes, override)
  if (!(await probes.exists(override))) return null
  // A PowerShell launcher is not started itself; its folder is searched for something that can be,
  // and the result is null if there is nothing.
  return probes.isWindows && /\.ps1$/i.test(override)
    ? resolveFromPrefix(probes, pathsOf(probes).dirname(override))
    : override
}

async function findOnPath(probes: ResolutionProbes, pathEnv: string): Promise<string | null> {
  const file = await whichInPath(probes, 'vell', pathEnv)
  if (!file || !/\.(cmd|bat)$/i.test(file)) return file
  // The script beside a shim can run with Node directly, without cmd.exe. The shim remains the
  // answer when no script is near.
  return (await findCliJsNear(probes, pathsOf(probes).dirname(file))) ?? file
}

async function firstInPrefixes(
  probes: ResolutionProbes,
  prefixes: string[],
): Promise<string | null> {
  // One prefix after the other, so the order of the list decides and later prefixes are not
  // touched after a hit.
  for (const prefix of prefixes) {
    const script = await resolveFromPrefix(probes, prefix)
    if (script) return script
  }
  return null
}

/** Every place an agent may be, the preferred first; each is looked at only when the ones before had none. */
async function searchVell(
  probes: ResolutionProbes,
  pathEnv: string,
  engine: EngineSetting,
): Promise<Found | null> {
  // The steps are functions, so a costly one such as asking npm runs only when the loop reaches
  // it.
  const steps: [VellResolutionSource, () => Promise<string | null>][] = [
    [
      'npm-prefix',
      async () => {
        const prefix = await npmGlobalPrefix(probes, pathEnv)
        // Without a prefix the empty value is passed on, and the loop below goes to the next step.
        return prefix && resolveFromPrefix(probes, prefix)
      },
    ],
    ['path', () => findOnPath(probes, pathEnv)],
    ['version-manager', async () => firstInPrefixes(probes, await versionManagerPrefixes(probes))],
    ['common-location', async () => firstExisting(probes, await commonLocations(probes))],
    ['bundled', async () => firstExisting(probes, await appInstalledVellLocations(probes))],
  ]
  // Last, and verified, because another program may bear the name qor.
  if (engine === 'auto') steps.push(['qor', () => resolveVerifiedQorBinary(probes, pathEnv)])
  for (const [source, find] of steps) {
    const script = await find()
    if (script) return { script, source }
  }
  return null
}

/** One search for the agent to start. It may take seconds, since it asks shell and npm. */
export async function resolveVellBinary(
  probes: ResolutionProbes,
  override: string | null,
  engine: EngineSetting = 'auto',
): Promise<VellResolution> {
  // Settled before any branch, so that a failed search reports its PATH too.
  const pathEnv = await searchPath(probes)
  const finish = (
    found: Found | null,
    rejectedOverride: string | null,
    fallback: 'vell' | 'qor',
  ): VellResolution => {
    const fallbackName = probes.isWindows
      ? { vell: 'vell.cmd', qor: 'qor.exe' }[fallback]
      : fallback
    // The fallback name goes through the same checks as a found script: on Windows, `vell.cmd`
    // gives `useNode: false`.
    const script = found?.script ?? fallbackName
    const useNode = script.toLowerCase().endsWith('.js')
    return {
      script,
      useNode,
      needsShell: !useNode && isCmdShim(probes.isWindows, script),
      source: found?.source ?? 'fallback',
      found: found !== null,
      rejectedOverride,
      pathEnv,
    }
  }
  const from = (script: string | null, source: VellResolutionSource): Found | null =>
    script === null ? null : { script, source }

  // Comes before the engine is looked at, so the name qor leads to qor under any engine setting.
  if (override !== null && isQorName(override)) {
    const found = from(
      await resolveQorBinary(probes, pathEnv),
      engine === 'qor' ? 'qor' : 'override',
    )
    // Under engine qor the name says nothing beyond the engine, so it is not reported as a
    // rejected path.
    return finish(found, found || engine === 'qor' ? null : override, 'qor')
  }
  if (engine === 'qor') {
    if (override === null)
      return finish(from(await resolveQorBinary(probes, pathEnv), 'qor'), null, 'qor')
    const found = from(await resolveQorOverride(probes, override), 'override')
    // A path that leads nowhere ends the search here; an installed qor is not taken in its place.
    return finish(found, found ? null : override, 'qor')
  }
  if (override !== null) {
    const found = from(await resolveVellOverride(probes, override), 'override')
    if (found) return finish(found, null, 'vell')
  }
  // Here `override` is null or has led to no agent, so it is the rejected path. With `/gone`
  // configured and `/bin/vell` installed, the result is found and still names `/gone`.
  return finish(await searchVell(probes, pathEnv, engine), override, 'vell')
}

export function describeVellResolutionFailure(
  resolution: VellResolution,
  translate: Translate = t,
): string {
  const settingsHint = translate('errors.vell.settingsHint')
  const installHint = translate('errors.vell.installHint', {
    npmCommand: VELL_NPM_INSTALL_COMMAND,
    bunCommand: QOR_BUN_INSTALL_COMMAND,
  })
  // The choice rests on `rejectedOverride` alone and `found` is not looked at, so this is meant
  // for failed searches.
  return resolution.rejectedOverride === null
    ? translate('errors.vell.notFound', { settingsHint, installHint })
    : translate('errors.vell.configuredPathMissing', {
        settingsHint,
        installHint,
        path: resolution.rejectedOverride,
      })
}
