/*
 * Brings role data of unknown shape into a whole TeamRole, judges the result, and converts roles
 * to and from the export file. Normalizing does not refuse input: it drops or resets what does not
 * fit and lists that as issues. Validation looks at the finished role together with the other
 * roles and the usable skills, and changes nothing. An import is unwrapped and then normalized in
 * the same way as a save request. Nothing here touches the disk; acting on the issues is left to
 * the callers.
 */
import { isRpcSkillPath } from '../../../shared/extensions/skill-names'
import {
  ALL_TOOL_NAMES,
  isDeprecatedTeamRoleModel,
  isTeamId,
  splitProviderModel,
  TEAM_ROLE_CONTEXT_MODES,
  TEAM_ROLE_PROMPT_FILE_NAME,
  TEAM_ROLE_PROMPT_MAX_BYTES,
  TEAM_ROLE_THINKING_LEVELS,
  TEAM_ROLE_WORKSPACE_MODES,
} from '../../../shared/teams/role-rules'
import type { TeamIssue, TeamRole } from '../../../shared/types/teams'
import { isRecord } from '../../../shared/values'
import { identityIssues } from './identity'
import { choiceOf, textsOf, trimmed } from './normalize'

/** A whole role from whatever comes in, and what had to be dropped or reset. */
export function normalizeTeamRole(
  raw: unknown,
  now = new Date().toISOString(),
): { role: TeamRole; issues: TeamIssue[] } {
  // Input that is no object counts as an empty one: blank id and name, empty lists, context
  // 'fresh', workspace 'shared' and no issues at this stage.
  const input = isRecord(raw) ? raw : {}
  const tools = textsOf(input.tools)
  const skills = textsOf(input.skills)
  const thinking = choiceOf(input.thinking, TEAM_ROLE_THINKING_LEVELS, null)
  const context = choiceOf(input.contextMode, TEAM_ROLE_CONTEXT_MODES, 'fresh' as const)
  const workspace = choiceOf(input.workspaceMode, TEAM_ROLE_WORKSPACE_MODES, 'shared' as const)
  // Unknown tools leave the role, each with an issue naming it. Entries that are no text give one
  // further issue in all, without detail.
  const unknownTools = tools.texts.filter((tool) => !ALL_TOOL_NAMES.includes(tool))
  // Null means that the value was known or absent, which is no issue. An unknown contextMode is
  // stored as 'fresh', and its text goes into the detail.
  const reset = (code: string, { unknown }: { unknown: string | null }): TeamIssue[] =>
    unknown === null ? [] : [{ code, detail: unknown }]
  // Version and prompt file are fixed whatever the input says. A blank model becomes null, and
  // showConfigFile is on only for exactly true. Blank ids and names stay blank.
  return {
    role: {
      version: 1,
      id: trimmed(input.id),
      name: trimmed(input.name),
      description: trimmed(input.description),
      promptFile: TEAM_ROLE_PROMPT_FILE_NAME,
      skills: skills.texts,
      tools: tools.texts.filter((tool) => !unknownTools.includes(tool)),
      model: trimmed(input.model) || null,
      thinking: thinking.value,
      contextMode: context.value,
      workspaceMode: workspace.value,
      createdAt: trimmed(input.createdAt) || now,
      updatedAt: trimmed(input.updatedAt) || now,
      ui: { showConfigFile: isRecord(input.ui) && input.ui.showConfigFile === true },
    },
    issues: [
      ...unknownTools.map((detail) => ({ code: 'toolNotInVocabulary', detail })),
      ...(tools.hasOthers ? [{ code: 'toolNotInVocabulary' }] : []),
      ...(skills.hasOthers ? [{ code: 'skillInvalid' }] : []),
      ...reset('thinkingUnknown', thinking),
      ...reset('contextModeUnknown', context),
      ...reset('workspaceModeUnknown', workspace),
    ],
  }
}

interface RoleContext {
  otherRoles: readonly TeamRole[]
  listedSkillPaths: readonly string[]
  /** The stored role that this one replaces. */
  idFromDirectory?: string
}

function modelIssues(model: string | null): TeamIssue[] {
  if (model === null) return []
  // The form is tested first, so a model that cannot be split is not also reported as deprecated.
  if (!splitProviderModel(model)) return [{ code: 'modelInvalid', detail: model }]
  return isDeprecatedTeamRoleModel(model) ? [{ code: 'modelDeprecated', detail: model }] : []
}

/** Tools of the other engine are no issue: the form hides them, and spawning drops them. */
export function validateTeamRole(role: TeamRole, context: RoleContext): TeamIssue[] {
  return [
    ...identityIssues(role, context.otherRoles, context.idFromDirectory),
    ...modelIssues(role.model),
    ...role.skills.flatMap((path): TeamIssue[] => {
      // Must come before the lookup: usableSkills removes such paths from the list, so they would
      // otherwise be reported as merely not listed.
      if (isRpcSkillPath(path)) return [{ code: 'skillRpcPseudoPath' }]
      return context.listedSkillPaths.includes(path)
        ? []
        : [{ code: 'skillNotListed', detail: path }]
    }),
  ]
}

/**
 * Measured in UTF-8 bytes; a prompt of exactly the limit passes.
 */
export const promptIssues = (prompt: string): TeamIssue[] =>
  Buffer.byteLength(prompt) > TEAM_ROLE_PROMPT_MAX_BYTES ? [{ code: 'promptTooLarge' }] : []

const TEAM_ROLE_EXPORT_KIND = 'vell-corvane/team-role'
const TEAM_ROLE_EXPORT_VERSION = 1

export const buildTeamRoleExportFile = (role: TeamRole, prompt: string) => ({
  kind: TEAM_ROLE_EXPORT_KIND,
  version: TEAM_ROLE_EXPORT_VERSION,
  role,
  prompt,
})

/**
 * Each run of characters that Windows forbids in file names becomes one hyphen, and so does each
 * run of blanks: 'Code: review' gives 'Code--review.team-role.json'. The name part is cut to 60;
 * if nothing is left, the id or a fixed word stands in.
 */
export function teamRoleExportFileName({ name, id }: Pick<TeamRole, 'name' | 'id'>): string {
  const safe = name
    .trim()
    .replace(/[\\/:*?"<>|]+/g, '-')
    .replace(/\s+/g, '-')
    .slice(0, 60)
  return `${safe || (isTeamId(id) ? id : 'team-role')}.team-role.json`
}

type ImportResult =
  | { ok: true; role: TeamRole; prompt: string | null; issues: TeamIssue[] }
  | { ok: false; code: 'notRoleFile' | 'unsupportedVersion' }

/** A role that was exported, or the bare file of one, which has no prompt. */
export function parseTeamRoleImport(raw: unknown, now?: string): ImportResult {
  if (!isRecord(raw)) return { ok: false, code: 'notRoleFile' }
  const isWrapped = raw.kind === TEAM_ROLE_EXPORT_KIND
  // An export must carry version 1. A bare role may also have no version at all, but the text '1'
  // is refused in both.
  if (isWrapped ? raw.version !== 1 : ![undefined, 1].includes(raw.version as undefined)) {
    return { ok: false, code: 'unsupportedVersion' }
  }
  const rawRole = isWrapped ? raw.role : raw
  if (!isRecord(rawRole)) return { ok: false, code: 'notRoleFile' }
  const { role, issues } = normalizeTeamRole(rawRole, now)
  // Null and '' differ: for null, importRole looks up the stored prompt, while an empty exported
  // prompt stays empty.
  const prompt = isWrapped && typeof raw.prompt === 'string' ? raw.prompt : null
  return { ok: true, role, prompt, issues: [...issues, ...promptIssues(prompt ?? '')] }
}
