import { shell } from 'electron'
import { isRecord } from '../../shared/values'
import { check } from '../base/arguments'
import { exists } from '../base/exists'
import { handle } from '../base/handle'
import type { TeamPackageService } from './package/team-package'
import { resolveTeamsRoot } from './team-folders'
import { readTeamSettingsReport, saveTeamSettings } from './team-report'
import { teamSettingsStore } from './team-settings'

export function registerTeamHandlers({ teamPackage }: { teamPackage: TeamPackageService }): void {
  handle('team:get', readTeamSettingsReport)
  handle('team:save', (settings) => {
    check(isRecord(settings), 'team settings must be an object')
    return saveTeamSettings(settings)
  })
  handle('team:open-root', async () => {
    const root = resolveTeamsRoot(teamSettingsStore.get())
    return (await exists(root)) ? shell.openPath(root) : ''
  })
  handle('team-package:status', () => teamPackage.getStatus())
  handle('team-package:install', () => teamPackage.install())
  handle('team-package:check', () => teamPackage.checkForUpdate())
  handle('team-package:upgrade', () => teamPackage.upgrade())
}
