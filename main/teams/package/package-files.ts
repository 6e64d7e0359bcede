import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { getVellAgentDir } from '../../agent/agent-home'
import { type Bundle, readBundle } from '../../agent/install/bundle-manifest'

export const TEAM_PACKAGE_NAME = '@lumbrack/vell-agent-teams'
const TEAM_BUNDLE_DIR_NAME = 'vell-agent-teams'
const ENTRY_VARIABLE = 'VELL_TEAMS_EXTENSION_ENTRY'
/** Below the package's folder. */
export const TEAMS_EXTENSION_ENTRY = join('extensions', 'teams', 'index.ts')
const BUILT_ENTRY = join('extensions', 'teams', 'index.js')

/** Where the agent keeps the packages that it loads. */
export const managedNpmRoot = (agentDir: string): string => join(agentDir, 'npm')

export const teamsExtensionPackageDir = (agentDir: string): string =>
  join(managedNpmRoot(agentDir), 'node_modules', ...TEAM_PACKAGE_NAME.split('/'))

/** The file that makes an agent a teammate, or null while the package is missing. */
export function resolveTeamsExtensionPath(agentDir = getVellAgentDir()): string | null {
  const packageDir = teamsExtensionPackageDir(agentDir)
  const candidates = [
    process.env[ENTRY_VARIABLE]?.trim(),
    join(packageDir, TEAMS_EXTENSION_ENTRY),
    join(packageDir, BUILT_ENTRY),
  ]
  return candidates.find((path) => path && existsSync(path)) ?? null
}

/** The copy that ships with the application, from the first folder that has a usable one. */
export function findBundledTeamPackage(resourcesDirs: string[]): Bundle | null {
  for (const dir of resourcesDirs) {
    const bundle = readBundle(join(dir, TEAM_BUNDLE_DIR_NAME))
    if (bundle) return bundle
  }
  return null
}

/** A development checkout ships a package of its own, which only practice agents can use. */
export const isPracticeVersion = (version: string | null): boolean =>
  /-practice\./.test(version ?? '')
