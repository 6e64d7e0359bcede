import {
  normalizeTeamSettings,
  TEAM_ENV_KEYS,
  TEAM_SETTING_DEFAULTS,
} from '../../shared/teams/team-settings'
import type { TeamEnvSourceRow, TeamSettings } from '../../shared/types/teams'
import { loadVellDotenv } from '../agent/process/run-environment'

type Variables = Record<string, string>

const FIELDS = Object.entries(TEAM_ENV_KEYS) as [keyof TeamSettings, string][]

const asText = (value: string | number | boolean) =>
  typeof value === 'boolean' ? (value ? '1' : '0') : String(value)

/** The variables of the fields that are set, and no others. */
export function teamEnv(settings: TeamSettings): Variables {
  const variables: Variables = {}
  for (const [field, key] of FIELDS) {
    const value = settings[field]
    if (value !== undefined) variables[key] = asText(value)
  }
  return variables
}

export const teamSettingsFromEnv = (env: Partial<Variables>): TeamSettings =>
  normalizeTeamSettings(Object.fromEntries(FIELDS.map(([field, key]) => [field, env[key]])))

/** What the next agent will see of each variable, and who says so. */
export function teamEnvSources(settings: TeamSettings): TeamEnvSourceRow[] {
  const sources: [TeamEnvSourceRow['source'], Partial<Variables>][] = [
    ['app', teamEnv(settings)],
    ['environment', process.env],
    ['dotenv', teamEnv(teamSettingsFromEnv(loadVellDotenv()))],
    ['default', teamEnv(TEAM_SETTING_DEFAULTS)],
  ]
  return FIELDS.map(([, key]) => {
    const found = sources.find(([, variables]) => variables[key] !== undefined)
    return { key, value: found?.[1][key] ?? '', source: found?.[0] ?? 'default' }
  })
}
