import type { ReactElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import type { InstalledPackage, SkillInfo } from '../../shared/types/extensions'
import type { WorkflowRun } from '../../shared/types/workflows'
import { groupCommands } from '../commands/catalogue'
import { CommandResults } from '../commands/command-results'
import { useAppStore } from '../store'
import { selectPackagesPlace } from '../store/settings/packages'
import { BranchOptions } from './git/branches/project-branch-selector'
import { InstalledTab } from './packages/installed-tab'
import { SkillsTab } from './packages/skills-tab'
import { PermissionRulesEditor } from './settings/rules/permission-rules-editor'
import { SkillRows } from './skills/skill-rows'
import { ExtensionSections } from './status/extension-sections'
import { createTeamRoleDraft } from './teams/editors/role-draft'
import { RoleRuntime } from './teams/editors/role-runtime'
import { RunList } from './workflows/run-list'

const COUNT = 5000
const LONG = 'x '.repeat(2000)
const many = <Item,>(make: (name: string) => Item) =>
  Array.from({ length: COUNT }, (_, at) => make(`${at} ${LONG}`))
const nothing = () => {}

const skills = many(
  (name): SkillInfo => ({
    ...{ name, description: LONG, path: '/s', source: 'project', enabled: true },
  }),
)
const packages = many(
  (name): InstalledPackage => ({
    ...{ name, source: name, type: 'package', version: null, path: '/s', scope: 'project' },
  }),
)
const runs = many((runId) => ({
  ...{ runId, workflowName: 'tour', status: 'running', agents: [], phases: [] },
})) as unknown as WorkflowRun[]
const commands = many((name) => ({ name, description: LONG, source: 'skill' }))
const servers = many((name) => ({
  ...{ name, command: LONG, args: [], source: 'project', status: 'configured' },
}))
const branches = many((name) => name)

const rulesEditor = {
  scope: 'workspace',
  ...{ workspaceExists: true, workspaceActive: true, workspaceTrusted: false },
  ...{ workspaceHasAllowRules: false, loadError: null, actionError: null },
  ...{ onChange: nothing, onImport: nothing, onExport: nothing, onCopyFromGlobal: nothing },
  ...{ onRemoveWorkspace: nothing, onSetWorkspaceTrust: nothing },
} as const

test.each<[string, () => ReactElement]>([
  ['skills', () => <SkillRows skills={skills} selectedName={null} onSelect={nothing} />],
  ['installed skills', () => <SkillsTab skills={skills} />],
  ['installed packages', () => <InstalledTab packages={packages} />],
  [
    'workflow runs',
    () => (
      <RunList
        scope={{ sessionId: null, workspace: undefined, runs }}
        hidden={false}
        onOpen={nothing}
      />
    ),
  ],
  [
    'permission rules',
    () => (
      <PermissionRulesEditor
        rules={branches.map((_, at) => ({ action: 'deny', tool: `${at}` }))}
        {...rulesEditor}
      />
    ),
  ],
  ['branches', () => <BranchOptions branch={branches.at(-1)!} local={branches} />],
  [
    'commands',
    () => (
      <CommandResults
        {...groupCommands(commands)}
        activeIndex={0}
        onSelect={nothing}
        onHover={nothing}
      />
    ),
  ],
  [
    'MCP servers',
    () => <ExtensionSections commands={commands} skills={skills} mcpServers={servers as never} />,
  ],
])(
  'of thousands of %s the page draws some, a line of each, and says how many more there are',
  (_, draw) => {
    const state = useAppStore.getInitialState()
    Object.assign(state, { packagesPlace: selectPackagesPlace(state) })
    const markup = renderToStaticMarkup(draw())
    expect(markup).toMatch(/\+ ?\d+ more/)
    const text = markup.replace(/<[^>]*>/g, '')
    expect(text.length).toBeLessThan(1_000_000)
  },
)

test.each<[string, (names: string[]) => ReactElement]>([
  ['branches', (names) => <BranchOptions branch="main" local={names} />],
  [
    'models',
    (names) => (
      <RoleRuntime
        role={createTeamRoleDraft('r', '')}
        update={nothing}
        models={names.map((id) => ({ provider: 'gateway', id }))}
      />
    ),
  ],
])('in a menu each of a few thousand %s can be chosen', (_, draw) => {
  const names = Array.from({ length: 2500 }, (_, at) => `topic-${at}`)
  const markup = renderToStaticMarkup(draw(names))
  for (const name of names) expect(markup).toContain(`${name}</option>`)
})
