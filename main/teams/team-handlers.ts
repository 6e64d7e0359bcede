import { isRecord } from '../../shared/values'
import { check } from '../base/arguments'
import { handle } from '../base/handle'
import { openItemFolder } from './line-up/open-folder'
import type { TeamPackageService } from './package/team-package'
import { readTeamSettingsReport, saveTeamSettings } from './team-report'
import { currentTeamsRoot } from './team-settings'

export function registerTeamHandlers({ teamPackage }: { teamPackage: TeamPackageService }): void {
  handle('team:get', readTeamSettingsReport)
  handle('team:save', (settings) => {
    check(isRecord(settings), 'team settings must be an object')
    return saveTeamSettings(settings)
  })
  handle('team:open-root', () => openItemFolder(currentTeamsRoot()))
  handle('team-package:status', () => teamPackage.getStatus())
  handle('team-package:install', () => teamPackage.install())
  handle('team-package:check', () => teamPackage.checkForUpdate())
  handle('team-package:upgrade', () => teamPackage.upgrade())
}
