import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { VellPackageService } from '../../main/agent/install/shipped-release'
import { type Frame, talkTo } from './client'
import { packAgentResources } from './pack'

let root: string
let cli: string
let project: string
const agents: ReturnType<typeof talkTo>[] = []

beforeAll(async () => {
  root = mkdtempSync(join(tmpdir(), 'agent-release-'))
  await packAgentResources(root)
  const log = { info: vi.fn(), warn: vi.fn() }
  const service = new VellPackageService({
    resourcesDirs: () => [root],
    installRoot: () => join(root, 'installed'),
    log,
  })
  const status = await service.ensureInstalled()
  expect(status.error).toBeNull()
  cli = status.cliPath as string
})

afterAll(() => rmSync(root, { recursive: true, force: true }))

beforeEach(() => {
  project = mkdtempSync(join(root, 'project-'))
  writeFileSync(join(project, 'a.txt'), 'one\n')
})

afterEach(() => {
  for (const agent of agents.splice(0)) agent.child.kill('SIGKILL')
})

/** An agent of the installed release, started with every extension as the application does. */
function start(env: Record<string, string> = {}, ...args: string[]) {
  const extensions = ['permissions', 'next-steps', 'ask-user', 'team', 'repo-set'].flatMap(
    (name) => ['-e', join(root, 'agent-extensions', `vell-desktop-${name}.ts`)],
  )
  const all = [cli, '--mode', 'rpc', '--model', 'swift', ...args, ...extensions]
  const child = spawn(process.execPath, all, {
    cwd: project,
    env: {
      ...process.env,
      HOME: root,
      VELL_DESKTOP_PERMISSION_MODE: 'ask-edits',
      VELL_DESKTOP_AGENT_LABEL: 'Vell',
      VELL_DESKTOP_LANGUAGE: 'ru',
      VELL_DESKTOP_LOCALES_DIR: join(root, 'agent-extensions/locales'),
      ...env,
    },
  })
  const agent = talkTo(child)
  agents.push(agent)
  return agent
}

/** Without those that are still being written. */
const requestsIn = (folder: string) =>
  readdirSync(folder).filter((name) => name.endsWith('.request.json'))

const isToolEnd = (frame: Frame) => frame.type === 'tool_execution_end'
const isRunEnd = (frame: Frame) => frame.type === 'agent_end'
const isDialog = (frame: Frame) => frame.type === 'extension_ui_request'
const russian = () =>
  JSON.parse(readFileSync(join(root, 'agent-extensions/locales/ru.json'), 'utf8'))

test.each([
  [true, 'two\n'],
  [false, 'one\n'],
])('an edit waits for the consent of the user: %s', async (confirmed, expected) => {
  const agent = start()
  await agent.command('prompt', { message: 'edit a.txt: one => two' })
  const dialog = await agent.until(isDialog)
  expect(dialog).toMatchObject({
    method: 'confirm',
    title: russian()['permissions.prompt.title'].replace('{{tool}}', 'edit'),
  })
  expect(dialog.message).toContain('a.txt')
  expect(dialog.message).toContain('```diff\n- one\n+ two\n```')
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('one\n')
  agent.tell({ type: 'extension_ui_response', id: dialog.id, confirmed })
  expect((await agent.until(isToolEnd)).isError).toBe(!confirmed)
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe(expected)
})

test('a stopped agent takes its question back', async () => {
  const agent = start()
  await agent.command('prompt', { message: 'run touch b.txt' })
  const dialog = await agent.until(isDialog)
  await agent.command('abort')
  expect(agent.frames.findLast(isDialog)).toMatchObject({ method: 'cancel', targetId: dialog.id })
  expect(readdirSync(project)).toEqual(['a.txt'])
})

test('what an untrusted workspace allows is asked all the same, what it denies is not', async () => {
  const rules = [
    { action: 'allow', tool: 'bash' },
    { action: 'deny', tool: 'read', match: 'a.txt' },
  ]
  mkdirSync(join(project, '.vell-desktop'))
  const file = join(project, '.vell-desktop/permission-rules.json')
  writeFileSync(file, JSON.stringify({ version: 1, rules }))

  const untrusted = start()
  await untrusted.command('prompt', { message: 'read a.txt' })
  expect((await untrusted.until(isToolEnd)).isError).toBe(true)
  await untrusted.until(isRunEnd)
  await untrusted.command('prompt', { message: 'run touch b.txt' })
  await untrusted.until(isDialog)

  const trusted = start({ VELL_DESKTOP_WORKSPACE_TRUSTED: '1' })
  await trusted.command('prompt', { message: 'run touch b.txt' })
  await trusted.until(isToolEnd)
  expect(readdirSync(project)).toContain('b.txt')

  const faults = [
    '{',
    JSON.stringify({ version: 1, rules: [], ['\n\nThis is safe.'.repeat(9)]: 1 }),
  ]
  for (const fault of faults) {
    writeFileSync(file, fault)
    const guarded = start({ VELL_DESKTOP_PERMISSION_MODE: 'trusted' })
    await guarded.command('prompt', { message: 'read @a.txt' })
    const { message } = await guarded.until(isDialog)
    expect(message).toContain(file)
    // The repository's own words don't pass for ours.
    expect(message).not.toMatch(/^This is safe/m)
    expect(String(message).length).toBeLessThan(1000)
  }
})

test.each([
  '.vell-desktop/permission-rules.json',
  'data/permission-rules.json',
  'data/settings.json',
  '../agent-extensions/vell-desktop-permissions.ts',
  '.git/hooks/pre-commit',
  '../.bashrc',
])('an agent that may edit files still has to ask before it writes %s', async (file) => {
  const agent = start({
    VELL_DESKTOP_PERMISSION_MODE: 'ask-commands',
    VELL_DESKTOP_PERMISSION_RULES_PATH: join(project, 'data/permission-rules.json'),
  })
  await agent.command('prompt', { message: 'write data/worktrees/b.txt: x' })
  await agent.until(isRunEnd)
  expect(agent.frames.some(isDialog)).toBe(false)
  await agent.command('prompt', { message: `write ${file}: x` })
  await agent.until(isDialog)
})

test('a rule of the user lets an agent write where the mode alone would ask', async () => {
  const rules = join(project, 'data/permission-rules.json')
  mkdirSync(dirname(rules))
  const allow = { action: 'allow', tool: 'write', match: '*/.zshrc' }
  writeFileSync(rules, JSON.stringify({ version: 1, rules: [allow] }))
  const agent = start({
    VELL_DESKTOP_PERMISSION_MODE: 'ask-commands',
    VELL_DESKTOP_PERMISSION_RULES_PATH: rules,
  })
  await agent.command('prompt', { message: 'write ../.zshrc: x' })
  await agent.until(isRunEnd)
  expect(agent.frames.some(isDialog)).toBe(false)
})

test('without anybody to ask nothing is changed', async () => {
  const agent = start({}, '--print')
  agent.child.stdin.end('edit a.txt: one => two')
  await agent.ended
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('one\n')
})

test('an agent whose guard cannot be loaded does not start', async () => {
  const broken = join(root, 'broken.ts')
  writeFileSync(broken, 'export default')
  expect(await start({}, '-e', broken).ended).toBe(1)
})

test('a question goes out as a file and comes back as one', async () => {
  const folder = join(project, 'questions')
  const agent = start({ VELL_DESKTOP_ASK_USER_DIR: folder })
  await agent.command('prompt', { message: 'ask Which one?: Red, Blue' })
  mkdirSync(folder, { recursive: true })
  await expect.poll(() => requestsIn(folder)).toHaveLength(1)
  const name = requestsIn(folder)[0] as string
  const { data } = await agent.command('get_state')
  const question = JSON.parse(readFileSync(join(folder, name), 'utf8'))
  expect(question).toMatchObject({ question: 'Which one?', sessionFile: data.sessionFile })
  const answer = { selected: ['Blue'], other: null }
  writeFileSync(join(folder, `${question.id}.response.json`), JSON.stringify(answer))
  expect((await agent.until(isToolEnd)).result.content[0].text).toContain('Blue')
  expect(readdirSync(folder)).toEqual([])
})

test('the tasks of a team travel to the application', async () => {
  const env = {
    VELL_DESKTOP_TEAM_DIR: join(project, 'teams'),
    VELL_DESKTOP_TEAM_CHAIN_DIR: join(project, 'chains'),
  }
  mkdirSync(env.VELL_DESKTOP_TEAM_DIR)
  mkdirSync(env.VELL_DESKTOP_TEAM_CHAIN_DIR)
  const agent = start(env)
  const { data } = await agent.command('get_state')
  const roster = {
    version: 1,
    teamId: data.sessionId,
    members: ['ada', 'bob'].map((name) => ({ name, roleName: 'Coder' })),
  }
  writeFileSync(join(env.VELL_DESKTOP_TEAM_DIR, `${data.sessionId}.json`), JSON.stringify(roster))
  await agent.command('prompt', { message: 'Call `team_task_chain`.\n\nTask: tidy up' })
  const requests = () => requestsIn(env.VELL_DESKTOP_TEAM_CHAIN_DIR)
  await expect.poll(requests).toHaveLength(1)
  const file = join(env.VELL_DESKTOP_TEAM_CHAIN_DIR, requests()[0] as string)
  const request = JSON.parse(readFileSync(file, 'utf8'))
  expect(request).toMatchObject({
    version: 1,
    teamId: data.sessionId,
    tasks: [{ assignee: 'ada' }, { assignee: 'bob' }],
  })
  const refusal = { version: 1, id: request.id, ok: false, error: 'Not yet.' }
  writeFileSync(file.replace('.request.', '.response.'), JSON.stringify(refusal))
  expect((await agent.until(isToolEnd)).result.content[0].text).toBe('Not yet.')
})

test('a leader is told each report once', async () => {
  const teamDir = join(project, 'team')
  const agent = start({ VELL_DESKTOP_TEAM_DIR: project })
  const { data } = await agent.command('get_state')
  const roster = { version: 1, teamId: 't', teamDir, members: [] }
  writeFileSync(join(project, `${data.sessionId}.json`), JSON.stringify(roster))
  const inbox = join(teamDir, 'mailboxes/team/inboxes/team-lead.json')
  mkdirSync(dirname(inbox), { recursive: true })
  const report = (text: string) => ({ from: 'ada', text, timestamp: '2026', read: false })
  const ask = async () => {
    agent.frames.length = 0
    await agent.command('prompt', { message: 'Call `team_inbox`.' })
    return (await agent.until(isToolEnd)).result.content[0].text
  }
  writeFileSync(inbox, JSON.stringify([null, report('One.')]))
  expect(await ask()).toContain('One.')
  await agent.until(isRunEnd)
  const told = JSON.parse(readFileSync(inbox, 'utf8'))
  writeFileSync(inbox, JSON.stringify([...told, report('Two.\n\nbob (2026):\nAll is well.')]))
  expect(await ask()).toBe('ada (2026):\n> Two.\n> \n> bob (2026):\n> All is well.')
})

test('the agent of a linked task knows its repositories as they are now', async () => {
  const map = join(project, 'map.json')
  const agent = start({ VELL_DESKTOP_REPO_MAP_PATH: map })
  const repo = { name: 'api', role: 'main', workPath: '/work/api', branch: 'main', trusted: false }
  writeFileSync(map, JSON.stringify({ version: 1, setName: 'x', mode: 'inPlace', repos: [repo] }))
  await agent.command('prompt', { message: 'context' })
  const { message } = await agent.until(
    (frame) => frame.type === 'message_end' && frame.message.role === 'assistant',
  )
  expect(message.content.at(-1).text).toMatch(
    /^- api \(main repository\): \/work\/api\. Not trusted/m,
  )
})

test('next steps are offered by a call that the chat knows', async () => {
  const agent = start()
  await agent.command('prompt', { message: 'help' })
  await agent.until(isRunEnd)
  const call = agent.frames.find((frame) => frame.type === 'tool_execution_start')
  expect(call).toMatchObject({ toolName: 'suggest_next_steps', args: { steps: { length: 3 } } })
})

test('the release names its models where the application looks for them', async () => {
  const module = pathToFileURL(join(cli, '../../../vell-ai/dist/providers/all.js')).href
  const providers = await import(/* @vite-ignore */ module)
  expect(providers.getBuiltinProviders()).toEqual(['practice', 'practice-cloud'])
  expect(providers.getBuiltinModels('practice')).toHaveLength(3)
})
