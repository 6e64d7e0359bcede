/*
 * Runs the skill scan, the front matter parser, the request handlers and the MCP server list
 * against real files in a temporary home. The handlers are registered once and read the current
 * agent and project through getters, so each test only has to swap the variables behind them. The
 * project folder lies inside the home, which lets one helper write files for both.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../test/requests'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { scriptedAgents } from '../../agent/testing'
import { listMcpServers } from '../mcp-servers'
import { listSkills, parseSkillFrontmatter } from './skill-files'
import { registerSkillsMcpHandlers } from './skill-handlers'

const agent = scriptedAgents()
let home: string
let cwd: string
let shown: VellRpcManager

beforeAll(() =>
  registerSkillsMcpHandlers({
    workspaceManager: {
      // Read at each request: a test that uses the handlers must set this variable first.
      getActiveVellManager: () => shown,
      getActiveWorkspace: () => ({ path: cwd }) as never,
    },
  }),
)
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'skills-'))
  cwd = join(home, 'project')
  // The tests pass no home to listSkills, so its default has to lead to this folder and not to the
  // real home.
  vi.stubEnv('HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

/**
 * Paths are relative to the temporary home, so "project/…" lands in the workspace. The absolute
 * path is returned, in the form in which the scan lists it.
 */
function put(path: string, text: string): string {
  const file = join(home, path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
  return file
}
const skill = (path: string, name: string) =>
  put(path, `---\nname: ${name}\ndescription: about ${name}\n---\nDo it.`)
/**
 * Sorted, because the scan follows the order in which the disk returns its entries.
 */
const names = async (engine: 'vell' | 'qor') =>
  (await listSkills(cwd, engine)).map(({ name, source }) => `${name} ${source}`).sort()

// A BOM and CRLF are accepted, and quotes stay in the value. The whitespace after a key may span a
// line break, so "next line" becomes the description. A description of blanks only matches one
// blank, is trimmed to nothing and gives null. The opening dashes must start the text, and closing
// ones must exist.
test.each([
  ['\uFEFF---\r\nname: "a"\r\ndescription:  b \r\n---', { name: '"a"', description: 'b' }],
  ['---\ndescription:\n  next line\nname: a\n----', { name: 'a', description: 'next line' }],
  ['---\nname: a\n---', null],
  ['---\nname: a\ndescription:   \n---', null],
  ['# No front matter\n---\nname: a\ndescription: b\n---', null],
  ['---\nname: a\ndescription: b', null],
])('the front matter of %j', (text, expected) => {
  expect(parseSkillFrontmatter(text)).toEqual(expected)
})

test('each engine finds the skills of its own folders, the project before the home', async () => {
  skill('project/.vell/skills/review/SKILL.md', 'review')
  skill('project/.vell/skills/review/extra/SKILL.md', 'extra')
  skill('project/.vell/skills/notes.md', 'notes')
  // Directly in the skills folder, SKILL.md is neither a loose file nor inside a skill's own
  // folder, so it is passed over.
  skill('project/.vell/skills/SKILL.md', 'misplaced')
  skill('.vell/agent/skills/review/SKILL.md', 'review')
  skill('.agents/skills/shared/SKILL.md', 'shared')
  skill('.agents/skills/loose.md', 'loose')
  skill('project/.claude/skills/other/SKILL.md', 'other')
  // Only a recursive scan would reach this one, and the scan for qor stays at the first level.
  skill('project/.claude/skills/other/deep/SKILL.md', 'deep')
  // A directory entry for a link counts as neither file nor directory, so the scan doesn't follow
  // it.
  symlinkSync(join(home, '.vell'), join(cwd, '.vell/skills/linked'))
  mkdirSync(join(cwd, '.vell/skills/endless'))
  // The scan lists this pipe by its name; the check for a regular file then drops it. Opening it
  // would wait for a writer, and the test would hang.
  execFileSync('mkfifo', [join(cwd, '.vell/skills/endless/SKILL.md')])
  expect(await names('vell')).toEqual([
    'extra project',
    'loose global',
    'notes project',
    'review project',
    'shared global',
  ])
  expect(await names('qor')).toEqual(['other project', 'shared global'])
})

test('a folder that is full of skills hides none of another', async () => {
  for (let index = 0; index < 1100; index++) skill(`project/.vell/skills/${index}.md`, `s${index}`)
  // The pages that skills refer to are no skills, however many there are.
  mkdirSync(join(home, '.vell/agent/skills/0/pages'), { recursive: true })
  // The recursive scan picks up these pages as loose Markdown files and reads them; without front
  // matter each one is dropped.
  for (let index = 0; index < 1100; index++) {
    writeFileSync(join(home, `.vell/agent/skills/0/pages/${index}.md`), '# Page')
  }
  skill('.vell/agent/skills/own/SKILL.md', 'own')
  const listed = await names('vell')
  // 1100 skills of the project and the one named "own".
  expect(listed).toHaveLength(1101)
  expect(listed).toContain('own global')
})

test('the agent adds what only it knows; only a listed file can be read', async () => {
  const listed = skill('project/.vell/skills/review/SKILL.md', 'review')
  // Outside all scanned folders, so only the agent's report can bring it into the list.
  const packaged = skill('packages/pack/SKILL.md', 'pack')
  const hidden = put('secret.md', 'secret')
  // The file on the disk wins over the reported "review". "deploy" has no path and gets one made
  // from its name. The inline "plan" is withheld from the user, while the null passes that filter
  // and is skipped only when skills are merged.
  const commands = [
    { name: 'skill:review', source: 'skill', description: 'twice' },
    { name: 'skill:pack', source: 'skill', description: 'packed', path: packaged },
    { name: 'skill:deploy', source: 'skill' },
    { name: 'plan', source: 'extension', sourceInfo: { source: 'inline' } },
    { name: 'about', source: 'extension' },
    null,
  ]
  const { manager, start } = agent({
    on: {
      get_commands: [[{ reply: { data: { commands } } }], [{ reply: { data: { commands } } }]],
    },
  })
  shown = manager
  // Not started yet, so there is nobody to ask.
  expect(await request('commands:list')).toEqual([])
  await start()
  expect((await request('commands:list')).map((command) => command?.name)).toEqual([
    'skill:review',
    'skill:pack',
    'skill:deploy',
    'about',
    undefined,
  ])
  const skills = await request('skills:list')
  expect(skills.map(({ path, source }) => [path, source])).toEqual([
    [listed, 'project'],
    [packaged, 'package'],
    ['rpc:deploy', 'package'],
  ])
  expect(await request('skills:read', listed)).toContain('Do it.')
  // The first is a valid skill file that nobody listed, the second is listed without being a file,
  // and the third differs from a listed path only in case.
  for (const path of [hidden, 'rpc:deploy', listed.replace('SKILL', 'skill')]) {
    await expect(request('skills:read', path)).rejects.toThrow('Not a listed skill file')
  }
})

test('a silent agent keeps no skill file back', async () => {
  skill('project/.vell/skills/review/SKILL.md', 'review')
  // No reply is scripted, so the skill has to come from the disk alone.
  const { manager, start } = agent({ on: { get_commands: [] } })
  shown = manager
  await start()
  expect(await request('skills:list')).toMatchObject([{ name: 'review' }])
})

test('servers come from all files, the project’s in place of the home’s, without their keys', async () => {
  const server = (command: string) => ({ command, args: ['x', 1], env: { KEY: 'secret' } })
  const config = (servers: object) => JSON.stringify({ mcpServers: servers })
  // "odd" is no record and must vanish without taking "db" with it.
  put('.vell/agent/settings.json', config({ db: server('home'), odd: 7 }))
  put('.qor/agent/mcp.json', '{ damaged')
  put('project/.qor/mcp.json', JSON.stringify({ mcp: { servers: { web: { command: 'web' } } } }))
  put('project/.vell/settings.json', config({ db: server('project') }))
  // Turning this command into a string the usual way would throw, since its toString is no
  // function; the list shows it as JSON.
  put('.cursor/mcp.json', config({ db: server('tool'), more: { command: { toString: 1 } } }))
  put('.codeium/mcp.json', JSON.stringify({ mcp: { servers: { hidden: {} } } }))
  const row = (name: string, command: string, source: string, args: string[] = []) => ({
    name,
    command,
    args,
    source,
    status: 'configured',
  })
  // The project's "db" replaces both others, and the number in its args becomes text. An env left
  // in a row would fail the comparison.
  expect(await listMcpServers('vell', cwd)).toEqual([
    row('db', 'project', 'project', ['x', '1']),
    row('web', 'web', 'project'),
    row('more', '{"toString":1}', 'global'),
  ])
})
