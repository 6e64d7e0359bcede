import { TEAM_ENV_KEYS, TEAM_SETTING_DEFAULTS } from '../../../../shared/teams/team-settings'
import type { TeamSettingsReport, TeamSquad } from '../../../../shared/types/teams'

export const createTeamSquadDraft = (id: string, now: string): TeamSquad => ({
  version: 1,
  id,
  name: '',
  description: '',
  style: '',
  autoSummarize: true,
  workspacePath: '',
  members: [],
  createdAt: now,
  updatedAt: now,
})

export const teamSettingsEnv = (report: TeamSettingsReport | null, key: string): string =>
  report?.env.find((row) => row.key === key)?.value ?? ''

/** Of the teams that name none. */
export const usualStyle = (report: TeamSettingsReport | null): string =>
  teamSettingsEnv(report, TEAM_ENV_KEYS.style) || TEAM_SETTING_DEFAULTS.style

/** With the one at `from` taken to `to`; unchanged where that lies outside. */
export function withMoved<Item>(items: readonly Item[], from: number, to: number): Item[] {
  const moved = [...items]
  const [item] = to >= 0 && to < items.length ? moved.splice(from, 1) : []
  if (item !== undefined) moved.splice(to, 0, item)
  return moved
}
