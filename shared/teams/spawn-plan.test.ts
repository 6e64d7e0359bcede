/*
 * Checks the plans for one teammate and for a squad, with the tool and model rules that they rest
 * on. The helpers fill in a whole role and its surroundings, so each test states just what it
 * changes.
 */
import { expect, test } from 'vitest'
import type { TeamRole, TeamSquad } from '../types/teams'
import {
  effectiveTeamMemberTools,
  isDeprecatedTeamRoleModel,
  splitProviderModel,
} from './role-rules'
import { planTeammateSpawn, planTeamSquad, teammateNameForRole } from './spawn-plan'

const role = (change: Partial<TeamRole> = {}): TeamRole => ({
  version: 1,
  id: '0b0f6c1e-0000-4000-8000-000000000001',
  name: 'Code Reviewer',
  description: '',
  promptFile: 'prompt.md',
  skills: [],
  tools: ['read', 'bash', 'grep'],
  model: null,
  thinking: null,
  contextMode: 'fresh',
  workspaceMode: 'shared',
  createdAt: '',
  updatedAt: '',
  ui: { showConfigFile: false },
  ...change,
})

/**
 * The slash at the end of rolesDir must not be doubled in the prompt path expected below.
 */
const surroundings = {
  engine: 'vell' as const,
  workspaceCwd: '/work',
  rolesDir: '/teams/_roles/',
  teamsExtensionPath: '/ext/index.ts',
  forkSessionFile: '/lead.jsonl',
  style: 'pirate',
  autoClaim: true,
  leaderProvider: 'openai',
  now: 'now',
}
/**
 * No permission is given by default, so the tools come from the role unless a test adds one
 * through input.
 */
const plan = (change: Partial<TeamRole>, input = {}) =>
  planTeammateSpawn(role(change), {
    ...surroundings,
    agentName: 'scout',
    teamDir: '/teams/t',
    teamId: 't',
    taskListId: 't',
    ...input,
  })

test('a teammate starts with its own conversation, tools, model and instructions', () => {
  const change = {
    contextMode: 'branch',
    workspaceMode: 'worktree',
    tools: ['read', 'glob'],
    skills: ['/s/SKILL.md'],
    model: 'gpt',
    thinking: 'high',
  } as const
  const { args, cwd, warnings } = plan({
    ...change,
    tools: [...change.tools],
    skills: [...change.skills],
  })
  // The last argument is long prose and is checked apart. Of the role's tools vell knows only
  // read, so its six others are withheld, each with a minus.
  expect(args.slice(0, -1)).toEqual([
    ...['--fork', '/lead.jsonl', '--session-dir', '/teams/t/sessions'],
    ...['--tools', '-bash,-edit,-write,-grep,-find,-ls', '--no-skills', '--skill', '/s/SKILL.md'],
    ...['--provider', 'openai', '--model', 'gpt', '--thinking', 'high'],
    ...['--no-extensions', '-e', '/ext/index.ts', '--append-system-prompt'],
    ...[`/teams/_roles/${role().id}/prompt.md`, '--append-system-prompt'],
  ])
  expect(args.at(-1)).toMatch(/^You are matey 'scout'\. You collaborate with the captain\./)
  expect(cwd).toBe('/teams/t/worktrees/scout')
  expect(warnings).toEqual([{ code: 'toolNotAvailableOnEngine', detail: 'glob' }])
  // Without a session to fork there is still a plan, with a warning in it.
  expect(plan({ contextMode: 'branch' }, { forkSessionFile: null }).warnings).toEqual([
    { code: 'branchWithoutLeaderSession' },
  ])
})

// "edit" grants edit and write even to a role without them, and withholds bash even from a role
// that has it, as the third row shows.
test.each([
  ['vell', 'readOnly', [], 'read,grep,find,ls'],
  ['vell', 'trusted', [], 'read,bash,edit,write,grep,find,ls'],
  ['vell', 'edit', ['read', 'bash', 'grep'], 'read,edit,write,grep'],
  ['qor', 'readOnly', [], 'read,grep,glob'],
  ['qor', 'edit', [], 'edit,write'],
] as const)('%s grants %s with %j: %s', (engine, permission, tools, granted) => {
  expect(effectiveTeamMemberTools(engine, tools, permission).join()).toBe(granted)
})

test('no tools and all tools have arguments of their own', () => {
  // Granting nothing has its own flag, and granting everything needs none, since no tool is
  // withheld.
  expect(plan({ tools: [] }).args).toContain('--no-builtin-tools')
  expect(plan({}, { permission: 'trusted' }).args).not.toContain('--tools')
})

test('each member of a squad has a name of its own, and who is gone is named', () => {
  const { id: roleId } = role()
  // One role stands twice with an unknown id between: the names must differ, and the missing
  // member must not use one up.
  const squad = {
    id: 's',
    style: '',
    members: [roleId, 'gone', roleId].map((id) => ({ roleId: id, permission: 'readOnly' })),
  } as unknown as TeamSquad
  const input = { ...surroundings, teamsExtensionPath: null, teamsRoot: '/teams' }
  // Taken names are compared in lower case, so code-reviewer is gone and the numbers start at 2.
  const planned = planTeamSquad(squad, [role()], { ...input, initialTakenNames: ['Code-Reviewer'] })
  expect(planned.members.map(({ agentName }) => agentName)).toEqual([
    'code-reviewer-2',
    'code-reviewer-3',
  ])
  expect(planned.missingRoleIds).toEqual(['gone'])
  // The squad's empty style gives way to that of the surroundings, and its id serves as team and
  // task list id.
  expect(planned.config).toMatchObject({ teamId: 's', taskListId: 's', style: 'pirate' })
  // Both members lack the extension, but the warning is kept for the first alone.
  expect(planned.warnings).toEqual([
    { code: 'teamsExtensionMissing', agentName: 'code-reviewer-2' },
  ])
  // No character of this name can stay in a slug, so the start of the role's id is used.
  expect(teammateNameForRole({ ...role(), name: '审查' })).toBe('role-0b0f6c1e')
  // The leader's name counts as taken even when no names are passed.
  expect(teammateNameForRole({ ...role(), name: 'Team Lead' })).toBe('team-lead-2')
})

// Only the first slash splits, so a model may hold more of them; an empty side makes the whole
// text invalid.
test.each([
  ['openrouter/anthropic/x', { provider: 'openrouter', model: 'anthropic/x' }],
  [' gpt ', { provider: null, model: 'gpt' }],
  ['/gpt', null],
  ['openai/', null],
])('the model %j splits into %j', (text, split) => expect(splitProviderModel(text)).toEqual(split))

test.each([
  ['claude-sonnet-4', true],
  ['anthropic/Claude-Sonnet-4-20250514', true],
  ['claude-sonnet-4.5-latest', false],
  ['claude-sonnet-40', false],
])('%s is deprecated: %s', (model, isDeprecated) => {
  // What follows the name decides: a hyphen still means the same model, while the 0 in "40" makes
  // it another one.
  expect(isDeprecatedTeamRoleModel(model)).toBe(isDeprecated)
})
