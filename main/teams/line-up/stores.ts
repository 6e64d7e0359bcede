/*
 * Stores team roles and squads as folders below one teams root. Each kind is described by a record
 * with its file name, noun and normalizer, and the generic folder functions do the disk work from
 * that record. A role also has a prompt in a file of its own in the role's folder, so the prompt
 * travels beside the role on writing and is joined to it on reading.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isTeamId, TEAM_ROLE_PROMPT_FILE_NAME } from '../../../shared/teams/role-rules'
import type { TeamRole, TeamRoleWithPrompt, TeamSquad } from '../../../shared/types/teams'
import { check } from '../../base/arguments'
import { deleteFolder, type FolderKind, listFolders, readFolder, writeItem } from './folder-store'
import { normalizeTeamRole } from './roles'
import { normalizeTeamSquad } from './squads'

const ROLES: FolderKind<TeamRole> = {
  fileName: 'role.json',
  noun: 'Role',
  // Just the role goes on to the folder functions; whatever else the normalizer returns is dropped
  // here.
  normalize: (raw) => normalizeTeamRole(raw).role,
}
const SQUADS: FolderKind<TeamSquad> = {
  fileName: 'squad.json',
  noun: 'Squad',
  normalize: (raw) => normalizeTeamSquad(raw).squad,
}

export const resolveTeamRolesDir = (teamsRoot: string): string => join(teamsRoot, '_roles')
export const resolveTeamSquadsDir = (teamsRoot: string): string => join(teamsRoot, '_squads')

export async function listTeamRoles(teamsRoot: string) {
  const { items: roles, problems } = await listFolders(resolveTeamRolesDir(teamsRoot), ROLES)
  return { roles, problems }
}

export async function readTeamRolePrompt(teamsRoot: string, id: string): Promise<string> {
  // The id becomes part of a path, so it is tested before the join. An id that fails reads as an
  // empty prompt, not as an error.
  if (!isTeamId(id)) return ''
  const file = join(resolveTeamRolesDir(teamsRoot), id, TEAM_ROLE_PROMPT_FILE_NAME)
  // A missing or unreadable file gives an empty prompt as well, so a role without a prompt file
  // can still be read.
  return readFile(file, 'utf8').catch(() => '')
}

export async function readTeamRole(
  teamsRoot: string,
  id: string,
): Promise<TeamRoleWithPrompt | null> {
  const role = await readFolder(resolveTeamRolesDir(teamsRoot), id, ROLES)
  // A null role is returned as it is, and the prompt is then not looked for.
  return role && { role, prompt: await readTeamRolePrompt(teamsRoot, id) }
}

export async function writeTeamRoleFiles(
  teamsRoot: string,
  role: TeamRole,
  prompt: string,
): Promise<void> {
  check(isTeamId(role.id), 'invalid team role id')
  await writeItem(resolveTeamRolesDir(teamsRoot), role, ROLES, {
    [TEAM_ROLE_PROMPT_FILE_NAME]: prompt,
  })
}

export const deleteTeamRoleFiles = (teamsRoot: string, id: string): Promise<boolean> =>
  deleteFolder(resolveTeamRolesDir(teamsRoot), id)

export async function listTeamSquads(teamsRoot: string) {
  const { items: squads, problems } = await listFolders(resolveTeamSquadsDir(teamsRoot), SQUADS)
  return { squads, problems }
}

export const readTeamSquad = (teamsRoot: string, id: string): Promise<TeamSquad | null> =>
  readFolder(resolveTeamSquadsDir(teamsRoot), id, SQUADS)

export async function writeTeamSquad(teamsRoot: string, squad: TeamSquad): Promise<void> {
  check(isTeamId(squad.id), 'invalid team id')
  await writeItem(resolveTeamSquadsDir(teamsRoot), squad, SQUADS)
}

export const deleteTeamSquad = (teamsRoot: string, id: string): Promise<boolean> =>
  deleteFolder(resolveTeamSquadsDir(teamsRoot), id)
