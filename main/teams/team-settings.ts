import { readFileSync } from 'node:fs'
import { normalizeTeamSettings } from '../../shared/teams/team-settings'
import type { TeamSettings } from '../../shared/types/teams'
import { isRecord, parseJson } from '../../shared/values'
import { getGuiDataPath } from '../base/data-dir'
import { setAsideSync, writeStoreFile } from '../base/store-file'
import { resolveTeamsRoot } from './team-folders'

const TEAM_SETTINGS_FILE_NAME = 'team-settings.json'

/** The user's choices for the teams extension. */
export class TeamSettingsStore {
  private stored: TeamSettings | undefined
  private isDamaged = false

  constructor(private readonly path: () => string) {}

  /** Read once; every agent start asks for it. */
  get(): TeamSettings {
    this.stored ??= this.read()
    return this.stored
  }

  /** Answers what was stored. */
  async save(raw: unknown): Promise<TeamSettings> {
    this.get()
    const settings = normalizeTeamSettings(raw)
    if (this.isDamaged) setAsideSync(this.path())
    this.isDamaged = false
    await writeStoreFile(this.path(), `${JSON.stringify(settings, null, 2)}\n`)
    this.stored = settings
    return settings
  }

  private read(): TeamSettings {
    try {
      const value = parseJson(readFileSync(this.path(), 'utf8'))
      this.isDamaged = !isRecord(value)
      return normalizeTeamSettings(value)
    } catch (error) {
      const { code = '' } = error as NodeJS.ErrnoException
      this.isDamaged = !['ENOENT', 'ENOTDIR'].includes(code)
      return {}
    }
  }
}

export const teamSettingsStore = new TeamSettingsStore(() =>
  getGuiDataPath(TEAM_SETTINGS_FILE_NAME),
)

export const currentTeamsRoot = (): string => resolveTeamsRoot(teamSettingsStore.get())
