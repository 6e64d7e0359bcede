import { TEAM_SETTING_DEFAULTS } from '../../../../shared/teams/team-settings'
import type { TeamSettings } from '../../../../shared/types/teams'

/** The form: what is typed stays as it was typed. */
export interface TeamSettingsDraft {
  style: string
  autoClaim: boolean
  rootDir: string
  hooksEnabled: boolean
  hooksDir: string
  hooksTimeoutMs: string
  hooksFailureAction: string
  hooksMaxReopensPerTask: string
  hooksFollowupOwner: string
}

export function draftFromSettings(settings: TeamSettings): TeamSettingsDraft {
  const shown = { ...TEAM_SETTING_DEFAULTS, rootDir: '', hooksDir: '', ...settings }
  return {
    ...shown,
    hooksTimeoutMs: String(shown.hooksTimeoutMs),
    hooksMaxReopensPerTask: String(shown.hooksMaxReopensPerTask),
  }
}

/** The edits that are left once a form has been saved: whatever was typed meanwhile. */
export const editsSince = (
  sent: TeamSettingsDraft,
  edits: Partial<TeamSettingsDraft>,
): Partial<TeamSettingsDraft> =>
  Object.fromEntries(
    Object.entries(edits).filter(([field, value]) => sent[field as keyof typeof sent] !== value),
  )
