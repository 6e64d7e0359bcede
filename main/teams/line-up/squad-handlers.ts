import { isTeamId } from '../../../shared/teams/role-rules'
import type { TeamSquad, TeamSquadSaveResult, TeamSquadsReport } from '../../../shared/types/teams'
import { isRecord } from '../../../shared/values'
import { findConfiguredEngineKind } from '../../agent/cli'
import { check } from '../../base/arguments'
import { handle } from '../../base/handle'
import { resolveTeamsExtensionPath } from '../package/package-files'
import { resolveTeamsRoot } from '../team-folders'
import { teamSettingsStore } from '../team-settings'
import { openItemFolder } from './open-folder'
import { validateSquadSave } from './squads'
import {
  deleteTeamSquad,
  listTeamRoles,
  listTeamSquads,
  resolveTeamRolesDir,
  resolveTeamSquadsDir,
  writeTeamSquad,
} from './stores'

/** The page finds the codes of the issues behind it. */
const TEAM_SQUAD_ERROR_PREFIX = 'squad-invalid:'

const teamsRoot = () => resolveTeamsRoot(teamSettingsStore.get())

async function buildSquadsReport(): Promise<TeamSquadsReport> {
  const root = teamsRoot()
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
  const root = teamsRoot()
  const [{ squads: otherSquads }, { roles }] = await Promise.all([
    listTeamSquads(root),
    listTeamRoles(root),
  ])
  const replaced = otherSquads.find(({ id }) => isRecord(raw) && id === raw.id)
  const { squad, issues } = await validateSquadSave(raw, {
    otherSquads,
    roleIds: roles.map(({ id }) => id),
    idFromDirectory: replaced?.id,
  })
  check(
    issues.length === 0,
    `${TEAM_SQUAD_ERROR_PREFIX}${issues.map(({ code }) => code).join(',')}`,
  )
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
    onSaved(result.squad)
    return result
  })
  handle('team-squads:delete', async (id) => {
    check(isTeamId(id), 'id must be a team uuid')
    await deleteTeamSquad(teamsRoot(), id)
    return buildSquadsReport()
  })
  handle('team-squads:open-folder', (id) => openItemFolder(resolveTeamSquadsDir(teamsRoot()), id))
}
