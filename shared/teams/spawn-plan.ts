/*
 * Works out the arguments, environment, folder and config record with which teammates start.
 * planTeamSquad sends its members through rosterRows, which finds their roles and settles their
 * names, and then has planTeammateSpawn plan each one whose role was found. Names must be settled
 * first, because worktree folders, instructions and environment are built from them. Warnings
 * never stop a plan: they travel beside it, and the squad's plan adds the agent's name to each.
 */
import type { AgentEngineKind } from '../types/agent'
import type {
  TeamConfig,
  TeamConfigMember,
  TeamMemberPermission,
  TeamRole,
  TeamSquad,
  TeamSquadMember,
} from '../types/teams'
import {
  effectiveTeamMemberTools,
  splitProviderModel,
  TEAM_ROLE_PROMPT_FILE_NAME,
  toolsForEngine,
} from './role-rules'

// What starts a teammate, worked out from records alone: the editors show what the runtime does.

export const TEAM_SQUAD_LEAD_NAME = 'team-lead'
/**
 * Limits the slug alone; a suffix such as -2 comes on top.
 */
const MAX_SLUG_LENGTH = 40
const MAX_SUFFIX = 99

const STYLE_TITLES: Record<string, { member: string; leader: string }> = {
  soviet: { member: 'comrade', leader: 'chairman' },
  pirate: { member: 'matey', leader: 'captain' },
}
const NORMAL_TITLES = { member: 'teammate', leader: 'team leader' }

/**
 * Object.hasOwn keeps a style such as "constructor" from finding a property that every object
 * inherits; it gets the normal titles.
 */
const titlesFor = (style: string) =>
  Object.hasOwn(STYLE_TITLES, style) ? STYLE_TITLES[style]! : NORMAL_TITLES

interface TeammatePlanWarning {
  code: 'branchWithoutLeaderSession' | 'toolNotAvailableOnEngine' | 'teamsExtensionMissing'
  detail?: string
}

/** What all members of a team have in common. */
interface TeamSurroundings {
  engine: AgentEngineKind
  workspaceCwd: string
  rolesDir: string
  teamsExtensionPath: string | null
  forkSessionFile: string | null
  style: string
  autoClaim: boolean
  leaderProvider: string | null
  now: string
}

interface TeammateSpawnInput extends TeamSurroundings {
  agentName: string
  teamDir: string
  teamId: string
  taskListId: string
  /**
   * Without it the role's own tools count, less those that the engine lacks.
   */
  permission?: TeamMemberPermission
}

interface TeammateSpawnPlan {
  /** What follows the agent's own base arguments. */
  args: string[]
  env: Record<string, string>
  cwd: string
  member: TeamConfigMember
  warnings: TeammatePlanWarning[]
}

interface TeamSquadPlanInput extends TeamSurroundings {
  teamsRoot: string
  /**
   * Without it the squad's own id is used.
   */
  teamId?: string
  /** Names that the team's folder already knows. */
  initialTakenNames?: readonly string[]
}

interface TeamSquadPlanMember {
  role: TeamRole
  agentName: string
  plan: TeammateSpawnPlan
}

export interface TeamSquadPlan {
  config: TeamConfig
  members: TeamSquadPlanMember[]
  missingRoleIds: string[]
  warnings: (TeammatePlanWarning & { agentName: string })[]
}

/**
 * One slash or backslash at the end is dropped, so "/teams/_roles/" and "/teams/_roles" give the
 * same path.
 */
export const rolePromptPath = (rolesDir: string, roleId: string): string =>
  `${rolesDir.replace(/[\\/]$/, '')}/${roleId}/${TEAM_ROLE_PROMPT_FILE_NAME}`

const teammateWorktreeCwd = (teamDir: string, agentName: string): string =>
  `${teamDir}/worktrees/${agentName}`

/**
 * The name becomes part of a folder path, so each run of characters other than a-z, digits, "_"
 * and "-" turns into one hyphen: "Code Reviewer" gives code-reviewer. Names in taken are matched
 * in lower case, as the slug is.
 */
export function teammateNameForRole(
  { name, id }: Pick<TeamRole, 'name' | 'id'>,
  taken: readonly string[] = [],
): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z\d_-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_LENGTH)
  // Stands in for an empty slug, and serves as the suffix when the numbers run out.
  const shortId = id.slice(0, 8)
  const base = slug || `role-${shortId}`
  // Under the leader's name a teammate would get and answer the leader's messages.
  const known = new Set([TEAM_SQUAD_LEAD_NAME, ...taken.map((one) => one.toLowerCase())])
  if (!known.has(base)) return base
  // The plain name counts as the first, so the second teammate gets -2.
  for (let suffix = 2; suffix <= MAX_SUFFIX; suffix++) {
    if (!known.has(`${base}-${suffix}`)) return `${base}-${suffix}`
  }
  // Reached only when the plain name and the suffixes 2 to 99 are all taken.
  return `${base}-${shortId}`
}

export interface RosterRow extends TeamSquadMember {
  /** Null for one that the library no longer has; it joins no team. */
  joins: { role: TeamRole; name: string } | null
}

/** The members with the names that they join under. */
export function rosterRows(
  members: readonly TeamSquadMember[],
  roles: readonly TeamRole[],
  takenNames: readonly string[] = [],
): RosterRow[] {
  // A copy, because names are added to it below and the caller's list must not change.
  const taken = [...takenNames]
  // Order matters: each name is taken for the members after it, so two of one role become
  // code-reviewer and code-reviewer-2. Moving a member can therefore change the name that it joins
  // under.
  return members.map((member) => {
    const role = roles.find(({ id }) => id === member.roleId)
    // The row is kept, so rows and members still match by index, but it uses up no name.
    if (!role) return { ...member, joins: null }
    const name = teammateNameForRole(role, taken)
    taken.push(name)
    return { ...member, joins: { role, name } }
  })
}

/**
 * The flag lists what is withheld, not what is granted: qor with edit and write gives "--tools"
 * and "-read,-bash,-grep,-glob". When nothing is withheld there is no flag at all.
 */
function toolArgs(engine: AgentEngineKind, granted: readonly string[]): string[] {
  if (granted.length === 0) return ['--no-builtin-tools']
  const withheld = toolsForEngine(engine).filter((tool) => !granted.includes(tool))
  return withheld.length > 0 ? ['--tools', withheld.map((tool) => `-${tool}`).join(',')] : []
}

/**
 * A null model, or a text that doesn't split, such as "openai/", adds no arguments. A bare id such
 * as "gpt" takes the leader's provider, and goes without one if the leader has none.
 */
function modelArgs({ model }: TeamRole, leaderProvider: string | null): string[] {
  const split = model === null ? null : splitProviderModel(model)
  if (!split) return []
  const provider = split.provider ?? leaderProvider
  return [...(provider ? ['--provider', provider] : []), '--model', split.model]
}

/**
 * The style changes only the titles. Messages go to TEAM_SQUAD_LEAD_NAME in any style, the same
 * name that the environment and the team's config carry.
 */
function teamInstruction(style: string, agentName: string): string {
  const { member, leader } = titlesFor(style)
  return `You are ${member} '${agentName}'. You collaborate with the ${leader}. Prefer working from the shared task list. When you finish work the lead asked for, send the lead a short result with team_message to '${TEAM_SQUAD_LEAD_NAME}'.`
}

export function planTeammateSpawn(role: TeamRole, input: TeammateSpawnInput): TeammateSpawnPlan {
  const { engine, agentName, teamDir, teamsExtensionPath, forkSessionFile, permission } = input
  const warnings: TeammatePlanWarning[] = []
  const forks = role.contextMode === 'branch'
  // The plan then leaves out --fork and is otherwise the same.
  if (forks && !forkSessionFile) warnings.push({ code: 'branchWithoutLeaderSession' })
  const known = role.tools.filter((tool) => toolsForEngine(engine).includes(tool))
  for (const tool of role.tools) {
    if (!known.includes(tool)) warnings.push({ code: 'toolNotAvailableOnEngine', detail: tool })
  }
  if (!teamsExtensionPath) warnings.push({ code: 'teamsExtensionMissing' })
  // A permission puts its own rule in place of the role's list: readOnly and trusted ignore that
  // list, while edit uses it only for tools that change nothing. The result goes into both the
  // arguments and the member's record, so the two agree.
  const tools = permission ? effectiveTeamMemberTools(engine, role.tools, permission) : known
  // The plan and the member's record share this path. Worktrees are told apart by the agent's name
  // alone, so two members of a team must not have the same one.
  const cwd =
    role.workspaceMode === 'worktree' ? teammateWorktreeCwd(teamDir, agentName) : input.workspaceCwd

  // The system prompt is appended to twice, first with the path of the role's prompt file, then
  // with the instruction itself. The instruction stays last, where the tests look for it.
  return {
    args: [
      ...(forks && forkSessionFile ? ['--fork', forkSessionFile] : []),
      '--session-dir',
      `${teamDir}/sessions`,
      ...toolArgs(engine, tools),
      '--no-skills',
      ...role.skills.flatMap((path) => ['--skill', path]),
      ...modelArgs(role, input.leaderProvider),
      ...(role.thinking ? ['--thinking', role.thinking] : []),
      ...(teamsExtensionPath ? ['--no-extensions', '-e', teamsExtensionPath] : []),
      '--append-system-prompt',
      rolePromptPath(input.rolesDir, role.id),
      '--append-system-prompt',
      teamInstruction(input.style, agentName),
    ],
    env: {
      VELL_TEAMS_WORKER: '1',
      VELL_TEAMS_TEAM_ID: input.teamId,
      VELL_TEAMS_TASK_LIST_ID: input.taskListId,
      VELL_TEAMS_AGENT_NAME: agentName,
      VELL_TEAMS_LEAD_NAME: TEAM_SQUAD_LEAD_NAME,
      VELL_TEAMS_STYLE: input.style,
      VELL_TEAMS_AUTO_CLAIM: input.autoClaim ? '1' : '0',
    },
    cwd,
    member: {
      name: agentName,
      role: 'worker',
      status: 'online',
      addedAt: input.now,
      cwd,
      sessionFile: null,
      meta: {
        roleId: role.id,
        roleName: role.name,
        workspaceMode: role.workspaceMode,
        thinkingLevel: role.thinking,
        model: role.model,
        tools,
        skills: [...role.skills],
        permission: permission ?? null,
      },
    },
    warnings,
  }
}

export function planTeamSquad(
  squad: TeamSquad,
  roles: readonly TeamRole[],
  { teamsRoot, initialTakenNames = [], ...input }: TeamSquadPlanInput,
): TeamSquadPlan {
  const teamId = input.teamId ?? squad.id
  // An empty style falls back as well, hence "||"; the id above falls back only when it is null or
  // undefined.
  const style = squad.style || input.style
  const teamDir = `${teamsRoot}/${teamId}`
  const members: TeamSquadPlanMember[] = []
  const missingRoleIds: string[] = []
  for (const { roleId, permission, joins } of rosterRows(squad.members, roles, initialTakenNames)) {
    if (!joins) {
      // A missing role doesn't stop the squad. An id that stands in it twice is listed twice.
      missingRoleIds.push(roleId)
      continue
    }
    const { role, name: agentName } = joins
    const own = { agentName, teamDir, teamId, taskListId: teamId, style, permission }
    // own is spread last, so the style and team id settled above win over those in input.
    members.push({ role, agentName, plan: planTeammateSpawn(role, { ...input, ...own }) })
  }
  // The spread makes each warning a new object, which the comparison by identity below depends on.
  const warnings = members.flatMap(({ agentName, plan }) =>
    plan.warnings.map((warning) => ({ ...warning, agentName })),
  )
  // The very object from the list, not a copy, so the filter can keep this one and drop the later
  // ones with the same code.
  const firstMissing = warnings.find(({ code }) => code === 'teamsExtensionMissing')
  return {
    config: {
      version: 1,
      teamId,
      taskListId: teamId,
      leadName: TEAM_SQUAD_LEAD_NAME,
      style,
      createdAt: squad.createdAt,
      updatedAt: squad.updatedAt,
      members: members.map(({ plan }) => plan.member),
    },
    members,
    missingRoleIds,
    // It is the same for all of them.
    warnings: warnings.filter(
      (warning) => warning.code !== 'teamsExtensionMissing' || warning === firstMissing,
    ),
  }
}
