/*
 * Registers the handlers of the team-squads channels. A save is validated against the stored
 * squads and roles, and the stored squad is read again shortly before writing, so a change made
 * meanwhile is returned instead of overwritten. Listing, saving and deleting answer with a report
 * read from the disk.
 */
import { isTeamId } from '../../../shared/teams/role-rules'
import type { TeamSquad, TeamSquadSaveResult, TeamSquadsReport } from '../../../shared/types/teams'
import { isRecord } from '../../../shared/values'
import { findConfiguredEngineKind } from '../../agent/find/cli'
import { check } from '../../base/arguments'
import { handle } from '../../base/handle'
import { resolveTeamsExtensionPath } from '../package/package-files'
import { currentTeamsRoot } from '../team-settings'
import { isOutdated } from './folder-store'
import { checkIssues } from './identity'
import { openItemFolder } from './open-folder'
import { validateSquadSave } from './squads'
import {
  deleteTeamSquad,
  listTeamRoles,
  listTeamSquads,
  readTeamSquad,
  resolveTeamRolesDir,
  resolveTeamSquadsDir,
  writeTeamSquad,
} from './stores'

async function buildSquadsReport(): Promise<TeamSquadsReport> {
  const root = currentTeamsRoot()
  // The problems are those of the squad listing alone; the ones found among the roles are not
  // passed on here.
  const [{ squads, problems }, { roles }] = await Promise.all([
    listTeamSquads(root),
    listTeamRoles(root),
  ])
  return {
    teamsRoot: root,
    squadsRoot: resolveTeamSquadsDir(root),
    rolesRoot: resolveTeamRolesDir(root),
    engine: await findConfiguredEngineKind(),
    squads,
    roles,
    problems,
    teamsExtensionPath: resolveTeamsExtensionPath(),
  }
}

async function saveSquad(request: unknown): Promise<TeamSquadSaveResult> {
  check(isRecord(request), 'team save request must be an object')
  const raw = request.squad
  const root = currentTeamsRoot()
  const [{ squads: otherSquads }, { roles }] = await Promise.all([
    listTeamSquads(root),
    listTeamRoles(root),
  ])
  // The squad is not yet known to be an object, as validateSquadSave checks that later; isRecord
  // keeps this lookup from failing on null.
  const replaced = otherSquads.find(({ id }) => isRecord(raw) && id === raw.id)
  const { squad, issues } = await validateSquadSave(raw, {
    otherSquads,
    roleIds: roles.map(({ id }) => id),
    idFromDirectory: replaced?.id,
  })
  // Read after validation, which may wait for the disk, to keep the gap between comparing and
  // writing short.
  const current = await readTeamSquad(root, squad.id)
  if (isOutdated(request.replaces, current)) return { changed: current }
  checkIssues('squad-invalid', issues)
  const stored = {
    ...squad,
    createdAt: replaced?.createdAt ?? squad.createdAt,
    updatedAt: new Date().toISOString(),
  }
  await writeTeamSquad(root, stored)
  return { squad: stored, report: await buildSquadsReport() }
}

export function registerTeamSquadHandlers({
  onSaved = () => {},
}: {
  /** A running team of the squad follows its name. */
  onSaved?: (squad: TeamSquad) => void
} = {}): void {
  handle('team-squads:list', buildSquadsReport)
  handle('team-squads:save', async (request) => {
    const result = await saveSquad(request)
    // A conflict result has no squad, so nothing is announced for it. The callback runs after the
    // write: if it throws, the request fails although the squad is stored.
    if ('squad' in result) onSaved(result.squad)
    return result
  })
  handle('team-squads:delete', async (id) => {
    // Deleting insists on a valid id, whereas open-folder accepts anything and falls back to the
    // folder of all squads.
    check(isTeamId(id), 'id must be a team uuid')
    await deleteTeamSquad(currentTeamsRoot(), id)
    return buildSquadsReport()
  })
  handle('team-squads:open-folder', (id) =>
    openItemFolder(resolveTeamSquadsDir(currentTeamsRoot()), id),
  )
}
