import type { AgentEngineKind } from '../types/agent'
import type { TeamMemberPermission, TeamRole, TeamRoleThinkingLevel } from '../types/teams'

export const TEAM_ROLE_PROMPT_FILE_NAME = 'prompt.md'
export const TEAM_ROLE_PROMPT_MAX_BYTES = 256 * 1024
export const TEAM_NAME_MAX = 60
export const TEAM_DESCRIPTION_MAX = 500
export const TEAM_SQUAD_WORKSPACE_MAX = 4096

export const TEAM_ROLE_THINKING_LEVELS = [
  'off',
  'minimal',
  'low',
  'medium',
  'high',
  'xhigh',
] as const satisfies readonly TeamRoleThinkingLevel[]
export const TEAM_ROLE_CONTEXT_MODES = [
  'fresh',
  'branch',
] as const satisfies readonly TeamRole['contextMode'][]
export const TEAM_ROLE_WORKSPACE_MODES = [
  'shared',
  'worktree',
] as const satisfies readonly TeamRole['workspaceMode'][]
export const TEAM_MEMBER_PERMISSIONS = [
  'readOnly',
  'edit',
  'trusted',
] as const satisfies readonly TeamMemberPermission[]

/** The tools that come with each agent. */
const TEAM_ROLE_TOOLS: Record<AgentEngineKind, readonly string[]> = {
  vell: ['read', 'bash', 'edit', 'write', 'grep', 'find', 'ls'],
  qor: ['read', 'bash', 'edit', 'write', 'grep', 'glob'],
}
export const ALL_TOOL_NAMES: readonly string[] = [
  ...new Set([...TEAM_ROLE_TOOLS.vell, ...TEAM_ROLE_TOOLS.qor]),
]
const CHANGING_TOOLS = ['bash', 'edit', 'write']

export const toolsForEngine = (engine: AgentEngineKind): readonly string[] =>
  TEAM_ROLE_TOOLS[engine]

/** What a member may use, in the order of its engine. */
export function effectiveTeamMemberTools(
  engine: AgentEngineKind,
  roleTools: readonly string[],
  permission: TeamMemberPermission,
): string[] {
  const isGranted = {
    readOnly: (tool: string) => !CHANGING_TOOLS.includes(tool),
    edit: (tool: string) =>
      tool === 'edit' || tool === 'write' || (tool !== 'bash' && roleTools.includes(tool)),
    trusted: () => true,
  }[permission]
  return toolsForEngine(engine).filter(isGranted)
}

/** Fields of a stored role or squad that nobody edits. */
export const isTimeOfSave = (field: string): boolean => /^(created|updated)At$/.test(field)

/** Roles and squads are folders under their ids: no path is built from anything else. */
export const isTeamId = (value: unknown): value is string =>
  typeof value === 'string' &&
  /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/.test(value)

export const isValidTeamName = (name: string): boolean =>
  name === name.trim() &&
  name.length >= 1 &&
  name.length <= TEAM_NAME_MAX &&
  // biome-ignore lint/suspicious/noControlCharactersInRegex: none of these can be in a name
  !/[\\/:*?"<>|\u0000-\u001f\u007f]/.test(name)

/** Null for a text that is no model; without a provider for a bare model id. */
export function splitProviderModel(
  text: string,
): { provider: string | null; model: string } | null {
  const trimmed = text.trim()
  const slash = trimmed.indexOf('/')
  if (slash < 0) return trimmed ? { provider: null, model: trimmed } : null
  const provider = trimmed.slice(0, slash).trim()
  const model = trimmed.slice(slash + 1).trim()
  return provider && model ? { provider, model } : null
}

const DEPRECATED_MODEL = 'claude-sonnet-4'

export function isDeprecatedTeamRoleModel(text: string): boolean {
  const model = text.trim().toLowerCase()
  if (/claude-sonnet-4[-.]5/.test(model)) return false
  const at = model.indexOf(DEPRECATED_MODEL)
  return at >= 0 && /^(?:$|[-_.:])/.test(model.slice(at + DEPRECATED_MODEL.length))
}
