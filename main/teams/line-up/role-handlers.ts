/*
 * Registers the handlers of the team-roles channels: reports, saving, deleting, file import and
 * export, and the prompt library. A save normalizes the role, compares it with what is stored,
 * gathers all issues and only then writes. An import stores nothing: it returns a role and a
 * prompt, which reach the disk through a later save. The teams root is asked for anew with each
 * request, and listing, saving and deleting answer with a report read back from the disk.
 */
import { randomUUID } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { isRpcSkillPath } from '../../../shared/extensions/skill-names'
import { t } from '../../../shared/i18n'
import { isTeamId } from '../../../shared/teams/role-rules'
import type { AgentEngineKind } from '../../../shared/types/agent'
import type { TeamRoleSaveResult, TeamRolesReport } from '../../../shared/types/teams'
import { isRecord, parseJson } from '../../../shared/values'
import { findConfiguredEngineKind } from '../../agent/find/cli'
import { check, isString } from '../../base/arguments'
import { exists } from '../../base/exists'
import { chooseExportPath, chooseFile, writeExport } from '../../base/file-dialogs'
import { failure, handle } from '../../base/handle'
import { listConfiguredModels } from '../../extensions/configured-models'
import { listSkills } from '../../extensions/skills/skill-files'
import { resolveTeamsExtensionPath } from '../package/package-files'
import { currentTeamsRoot } from '../team-settings'
import { isOutdated } from './folder-store'
import { checkIssues } from './identity'
import { openItemFolder } from './open-folder'
import { teamPromptLibrary } from './prompt-library'
import {
  buildTeamRoleExportFile,
  normalizeTeamRole,
  parseTeamRoleImport,
  promptIssues,
  teamRoleExportFileName,
  validateTeamRole,
} from './roles'
import {
  deleteTeamRoleFiles,
  listTeamRoles,
  readTeamRole,
  readTeamRolePrompt,
  resolveTeamRolesDir,
  writeTeamRoleFiles,
} from './stores'

const MAX_ROLE_IMPORT_FILE_BYTES = 2 * 1024 * 1024
const MAX_LIBRARY_ID_LENGTH = 200

const roleFile = (purpose: 'importTitle' | 'exportTitle') => ({
  title: t(`dialogs.teamRoles.${purpose}`),
  name: t('dialogs.teamRoles.fileFilterName'),
})

/**
 * The root is read once, so roles and prompts come from the same place. The prompts are read side
 * by side but keep the order of the roles; if one read rejects, the whole report does.
 */
async function buildRolesReport(): Promise<TeamRolesReport> {
  const root = currentTeamsRoot()
  const { roles, problems } = await listTeamRoles(root)
  return {
    rolesRoot: resolveTeamRolesDir(root),
    engine: await findConfiguredEngineKind(),
    roles: await Promise.all(
      roles.map(async (role) => ({ role, prompt: await readTeamRolePrompt(root, role.id) })),
    ),
    problems,
    teamsExtensionPath: resolveTeamsExtensionPath(),
  }
}

/** The installed skills, and those that the role names and the disk has. */
async function usableSkills(cwd: string, engine: AgentEngineKind, named: string[]) {
  const listed = (await listSkills(cwd, engine)).map(({ path }) => path)
  // A skill that the role names but the listing lacks still counts while its path exists, so
  // validation does not report it as not listed. RPC pseudo paths are left out of both parts. A
  // path may appear twice, which does no harm, as the result is only searched.
  const there = await Promise.all(
    named.map(async (path) => (!isRpcSkillPath(path) && (await exists(path)) ? [path] : [])),
  )
  return [...listed.filter((path) => !isRpcSkillPath(path)), ...there.flat()]
}

/**
 * Ends in one of three ways: it throws, it returns the stored role as changed without writing, or
 * it returns the saved role with a new report.
 */
async function saveRole(request: unknown, cwd: string): Promise<TeamRoleSaveResult> {
  check(isRecord(request), 'role save request must be an object')
  const { role: raw, prompt } = request
  check(isRecord(raw), 'role must be an object')
  check(isString(prompt), 'prompt must be a string')
  const root = currentTeamsRoot()
  const { roles: otherRoles } = await listTeamRoles(root)
  // Undefined for a new role. Otherwise its id goes into the identity check and its creation time
  // is kept.
  const replaced = otherRoles.find(({ id }) => id === raw.id)
  const engine = await findConfiguredEngineKind()
  const { role, issues } = normalizeTeamRole(raw)
  const listedSkillPaths = await usableSkills(cwd, engine, role.skills)
  // Nothing slow comes after it: the user may be at work on the prompt in an editor.
  const current = await readTeamRole(root, role.id)
  // Comes before the issues are checked, so a conflict is answered first, even if the role has
  // faults too.
  if (isOutdated(request.replaces, current)) return { changed: current }
  // Faults from normalizing, validating and the prompt go in together, so that one attempt can
  // name them all.
  checkIssues('role-invalid', [
    ...issues,
    ...validateTeamRole(role, {
      otherRoles,
      listedSkillPaths,
      idFromDirectory: replaced?.id,
    }),
    ...promptIssues(prompt),
  ])
  // The stored creation time wins over the one in the request, and the time of change is set here
  // whatever the request says.
  const stored = {
    ...role,
    createdAt: replaced?.createdAt ?? role.createdAt,
    updatedAt: new Date().toISOString(),
  }
  await writeTeamRoleFiles(root, stored, prompt)
  return { role: stored, report: await buildRolesReport() }
}

async function importRole() {
  const path = await chooseFile(roleFile('importTitle'))
  // Closing the dialog is an answer of its own, not an error.
  if (!path) return { ok: false as const, canceled: true as const }
  // The size is taken before reading, so a huge file is not loaded into memory. Exactly 2,097,152
  // bytes still pass.
  if ((await stat(path)).size > MAX_ROLE_IMPORT_FILE_BYTES) {
    throw new Error(t('errors.teamRoles.fileTooLarge', { limit: MAX_ROLE_IMPORT_FILE_BYTES }))
  }
  const read = parseTeamRoleImport(parseJson(await readFile(path, 'utf8')))
  if (!read.ok) {
    throw new Error(
      read.code === 'notRoleFile'
        ? t('errors.teamRoles.importNotRoleFile')
        : t('errors.teamRoles.importUnsupportedVersion'),
    )
  }
  // An id that passes isTeamId is kept, so saving the import replaces the stored role of that id.
  // With a fresh id it becomes a new role.
  const id = isTeamId(read.role.id) ? read.role.id : randomUUID()
  // Saving replaces the stored role of this id, which must not lose its prompt by that.
  const prompt = read.prompt ?? (await readTeamRolePrompt(currentTeamsRoot(), id))
  // Spreading the read result passes on ok and the issues, so the caller can show what was dropped
  // or reset.
  return { ...read, role: { ...read.role, id }, prompt }
}

/**
 * Writes the role from the request, not the stored one, so unsaved edits are exported too. Issues
 * from normalizing are not reported here, and a prompt that is no text is written as an empty one.
 */
async function exportRole(request: unknown) {
  if (!isRecord(request) || !isRecord(request.role)) {
    throw new Error(t('errors.teamRoles.exportInvalid'))
  }
  const { role } = normalizeTeamRole(request.role)
  const path = await chooseExportPath(roleFile('exportTitle'), teamRoleExportFileName(role))
  if (!path) return { ok: false as const, canceled: true as const }
  const file = buildTeamRoleExportFile(role, isString(request.prompt) ? request.prompt : '')
  await writeExport(path, `${JSON.stringify(file, null, 2)}\n`, 'team role')
  return { ok: true as const, path }
}

export function registerTeamRoleHandlers({
  workspaceManager,
}: {
  workspaceManager: { getActiveWorkspace(): { path: string } | null | undefined }
}): void {
  // A function, so that each request uses the workspace that is active at that moment.
  const cwd = () => workspaceManager.getActiveWorkspace()?.path ?? process.cwd()

  handle('team-roles:list', buildRolesReport)
  handle('team-roles:list-models', async () =>
    listConfiguredModels(await findConfiguredEngineKind(), cwd()),
  )
  handle('team-roles:save', (request) => saveRole(request, cwd()))
  handle('team-roles:delete', async (id) => {
    check(isTeamId(id), 'id must be a role uuid')
    await deleteTeamRoleFiles(currentTeamsRoot(), id)
    return buildRolesReport()
  })
  handle('team-roles:open-folder', (id) =>
    openItemFolder(resolveTeamRolesDir(currentTeamsRoot()), id),
  )
  handle('team-roles:import', () => importRole().catch(failure))
  handle('team-roles:export', (request) => exportRole(request).catch(failure))
  handle('team-roles:prompt-library', async (force) => {
    // This check stands outside the promise chain with the catch, so a wrong argument rejects the
    // request and does not go through failure. The same holds for the id check of import-prompt.
    check(force === undefined || typeof force === 'boolean', 'force must be a boolean')
    return teamPromptLibrary
      .catalog(force)
      .then((roles) => ({ ok: true as const, roles }))
      .catch(failure)
  })
  handle('team-roles:import-prompt', async (id) => {
    // An id of 200 characters passes, one of 201 does not. Library ids need not be uuids, hence no
    // isTeamId here.
    const isId = isString(id) && id.length > 0 && id.length <= MAX_LIBRARY_ID_LENGTH
    check(isId, 'id must be a role id')
    return teamPromptLibrary
      .role(id)
      .then((role) => ({ ok: true as const, ...role }))
      .catch(failure)
  })
}
