/*
 * Starts built practice agents as team workers in separate processes and judges them mainly by the
 * files they leave in a fresh home: task files, locks and the lead's inbox. The setup unpacks the
 * bundled teams extension there, and start points each agent at that extension and at team-1 under
 * a name. Tests add tasks before or while an agent runs, then poll the files until they show the
 * expected state. The teardown kills the agents before it removes their home.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readBundle, readBundledArchive } from '../../../main/agent/install/bundle-manifest'
import { extractTarGz } from '../../../main/agent/install/extract-archive'
import { writeJson } from '../../../resources/agent-extensions/src/files'
import { ROOT } from '../../root'
import { talkTo } from '../client'
import { vellAgent } from '../testing'

let home: string
let extension: string
const agents: ReturnType<typeof talkTo>[] = []

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'practice-teams-'))
  const bundle = readBundle(join(ROOT, 'resources', 'vell-agent-teams'))
  await extractTarGz(await readBundledArchive(bundle!), join(home, 'package'))
  extension = join(home, 'package', 'extensions', 'teams', 'index.ts')
})
afterEach(() => {
  // Taking the agents out of the shared list keeps the next test from killing them again. They
  // must be gone before the folder is, or they could still write into it.
  for (const { child } of agents.splice(0)) child.kill('SIGKILL')
  rmSync(home, { recursive: true, force: true, maxRetries: 5 })
  vi.unstubAllEnvs()
})

const teamFile = (...path: string[]) => join(home, 'teams', 'team-1', ...path)
const readTask = (id: number) =>
  JSON.parse(readFileSync(teamFile('tasks', 'team-1', `${id}.json`), 'utf8'))
const statuses = (...ids: number[]) => ids.map((id) => readTask(id).status)
/**
 * Writing to an id that exists replaces that task whole, its status and owner included.
 */
function addTask(id: number, prompt: string, owner?: string, blockedBy: string[] = []) {
  const task = {
    id: `${id}`,
    subject: 'Work',
    description: prompt,
    owner,
    status: 'pending',
    blockedBy,
  }
  writeJson(teamFile('tasks', 'team-1', `${id}.json`), task)
}

async function start(name: string, env: Record<string, string> = {}) {
  const args = [
    await vellAgent(),
    '--mode',
    'rpc',
    '--model',
    'swift',
    '--no-session',
    '-e',
    extension,
  ]
  // The test's own variables come last, so that they win over the defaults and over what this
  // process has inherited.
  const child = spawn(process.execPath, args, {
    cwd: home,
    env: {
      ...process.env,
      HOME: home,
      VELL_CODING_AGENT_DIR: home,
      VELL_TEAMS_WORKER: '1',
      VELL_TEAMS_TEAM_ID: 'team-1',
      VELL_TEAMS_AGENT_NAME: name,
      ...env,
    },
  })
  const agent = talkTo(child)
  agents.push(agent)
  return agent
}

const reports = () =>
  JSON.parse(readFileSync(teamFile('mailboxes/team/inboxes/team-lead.json'), 'utf8')) as {
    from: string
    text: string
  }[]

test('teammates work through a chain in its order, and share what nobody owns', async () => {
  addTask(1, 'help', 'bob', ['2'])
  addTask(2, 'help', 'ada')
  addTask(3, 'help')
  addTask(4, 'help', 'carl')
  // Its owner died a while ago.
  const lock = teamFile('tasks', 'team-1', '3.json.lock')
  writeJson(lock, {})
  // The time is given in seconds, hence the division of the milliseconds by 1000; the lock then
  // looks 61 seconds old.
  utimesSync(lock, 0, Date.now() / 1000 - 61)
  // Bob comes first although his task waits for task 2. With this setting the unowned task 3 is
  // expected to go to ada; task 4 stays pending, as no carl is started.
  await start('bob', { VELL_TEAMS_AUTO_CLAIM: '0' })
  await start('ada')
  await expect
    .poll(() => statuses(1, 2, 3, 4))
    .toEqual(['completed', 'completed', 'completed', 'pending'])
  expect(readTask(3).owner).toBe('ada')
  expect(reports().map(({ from }) => from)).toEqual(expect.arrayContaining(['ada', 'ada', 'bob']))
  // Bob can't begin before task 2 is done, so the first report has to be one of ada's.
  const [first] = reports()
  expect(first).toMatchObject({ from: 'ada', text: expect.stringContaining('Plan: help') })
  // Whoever is idle locks a task for a moment, to see whether it has become theirs.
  await expect
    .poll(() => readdirSync(teamFile('tasks', 'team-1')).filter((name) => !/^\d\.json$/.test(name)))
    .toEqual([])
})

test('a task that fails or is left goes on at the next start', async () => {
  addTask(1, 'fail', 'ada')
  const agent = await start('ada')
  // Until the first report there is no inbox and reading it throws; the poll takes that as a miss
  // and tries again.
  await expect
    .poll(() => reports())
    .toMatchObject([{ text: 'Task #1 failed: This failure was asked for' }])
  expect(statuses(1)).toEqual(['pending'])
  addTask(2, 'run sleep 100', 'ada')
  // Only a task that has been taken up can show that it is given back, so the input is closed
  // after this state is seen.
  await expect.poll(() => statuses(2)).toEqual(['in_progress'])
  agent.child.stdin.end()
  expect(await agent.ended).toBe(0)
  expect(statuses(2)).toEqual(['pending'])
  // The long command would hold up the next agent too, so the same task gets a prompt that ends
  // soon.
  addTask(2, 'help', 'ada')
  await start('ada')
  await expect.poll(() => statuses(2)).toEqual(['completed'])
})

test('a report that can’t be written is written later', async () => {
  // A plain file in the place of the folder makes it impossible to create an inbox below it.
  writeJson(teamFile('mailboxes'), 'no folder')
  addTask(1, 'help', 'ada')
  const agent = await start('ada')
  // The obstacle goes only after the agent's turn has ended, so that the report is due while it
  // can't be written.
  await agent.until(({ type }) => type === 'agent_end')
  rmSync(teamFile('mailboxes'))
  await expect.poll(() => statuses(1)).toEqual(['completed'])
})

test('another agent can lead with it, but joins no team', async () => {
  const code = readFileSync(extension).toString('base64')
  // A data URL states the type itself, so the .ts ending of the path plays no part in the import.
  const { default: teams } = await import(/* @vite-ignore */ `data:text/javascript;base64,${code}`)
  vi.stubEnv('VELL_TEAMS_WORKER', '')
  // The same loaded module is called under both settings: the first call must pass with an empty
  // interface, the second must throw.
  teams({})
  vi.stubEnv('VELL_TEAMS_WORKER', '1')
  expect(() => teams({})).toThrow('Only the practice agent can join a team')
})
