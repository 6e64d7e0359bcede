import { cpSync, existsSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { qorAgent, readLog, scriptEnv, vellAgent } from '../../dev/agent/testing'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { gone, isAlive } from '../../test/processes'
import { setVellExecutableOverride } from '../agent/find/cli'
import { closeWorkspaces, openWorkspaces } from './testing'
import { WorkspaceManager } from './workspace-manager'

const sandbox = gitSandbox()
let manager: WorkspaceManager
let logFile: string
let round = 0

const starts = () => readLog(logFile).filter(({ event }) => event === 'start')

beforeEach(async () => {
  round++
  logFile = sandbox.path(`agent-${round}.log`)
  manager = await openWorkspaces(sandbox.path(`data-${round}`))
})
afterEach(() => closeWorkspaces(manager))

const options = (script = {}) => ({
  env: scriptEnv(script, logFile),
  args: ['--model', 'swift'],
})
const folder = (name: string) => sandbox.repo(`${name}-${round}`, { 'a.txt': 'a' })

async function openTab(workspaceId: string, script = {}) {
  const { runtimeId } = manager.createNewSessionRuntime(workspaceId)
  return manager.startSessionRuntime(runtimeId, options(script))
}

test('of seven tabs the longest idle one stops, keeps its session and revives on use', async () => {
  const { id } = await manager.createWorkspace('a', folder('a'))
  const first = await openTab(id)
  await manager.promptSessionRuntime(first.runtimeId, 'help')
  await eventually(() =>
    expect(manager.getSessionRuntime(first.runtimeId)?.activity).toBe('completed'),
  )
  for (let i = 0; i < 6; i++) await openTab(id)
  const statuses = () => manager.getSessionRuntimes().map(({ status }) => status)
  expect(statuses()).toEqual(['stopped', ...Array(6).fill('running')])
  // Nobody has seen yet that it is done.
  expect(manager.getSessionRuntime(first.runtimeId)?.activity).toBe('completed')

  manager.setActiveRuntime(id, first.runtimeId)
  const revived = await manager.startSessionRuntime(first.runtimeId, options())
  expect(revived).toMatchObject({ status: 'running', sessionPath: first.sessionPath })
  expect(statuses()).toEqual(['running', 'stopped', ...Array(5).fill('running')])
})

test('a compaction in the background outlives the limit on live agents', async () => {
  const { id } = await manager.createWorkspace('a', folder('a'))
  const gate = sandbox.path(`compacted-${round}`)
  const busy = await openTab(id, {
    on: { compact: [{ wait: { file: gate } }, { reply: { data: {} } }] },
  })
  const compaction = manager.getSessionManager(busy.runtimeId)!.sendCommand({ type: 'compact' })
  for (let i = 0; i < 6; i++) await openTab(id)
  expect(manager.getSessionRuntime(busy.runtimeId)).toMatchObject({
    status: 'running',
    owesAnswer: true,
  })
  writeFileSync(gate, '')
  expect(await compaction).toMatchObject({ success: true })
  await openTab(id)
  expect(manager.getSessionRuntime(busy.runtimeId)?.status).toBe('stopped')
})

test('a folder that another workspace shows through a link is not taken twice', async () => {
  const [a, b] = [folder('a'), folder('b')]
  const [first, second] = [
    await manager.createWorkspace('a', a),
    await manager.createWorkspace('b', b),
  ]
  const [toFirst, toSecond] = [sandbox.path(`to-a-${round}`), sandbox.path(`to-b-${round}`)]
  symlinkSync(a, toFirst)
  symlinkSync(b, toSecond)
  expect(await manager.changeWorkspacePath(second.id, toFirst)).toBe(first)
  expect(second.path).toBe(b)
  expect(await manager.changeWorkspacePath(second.id, toSecond)).toBeNull()
  expect(second.path).toBe(toSecond)
})

test('a tab closed while its agent starts leaves no agent behind', async () => {
  const { id } = await manager.createWorkspace('a', folder('a'))
  const { runtimeId } = manager.createNewSessionRuntime(id)
  const starting = manager.startSessionRuntime(runtimeId, options({ on: { probe: [] } }))
  await eventually(() => expect(manager.getSessionRuntime(runtimeId)?.pid).toBeTruthy())
  const pid = manager.getSessionRuntime(runtimeId)?.pid as number
  await manager.closeSessionRuntime(runtimeId)
  expect(await starting).toMatchObject({ closed: true, active: false })
  await gone(pid)

  const next = manager.createNewSessionRuntime(id)
  const unstarted = manager.startSessionRuntime(next.runtimeId, options())
  await manager.closeSessionRuntime(next.runtimeId)
  expect(await unstarted).toMatchObject({ closed: true })
  for (const start of starts()) expect(isAlive(start.pid)).toBe(false)
})

test('closing the shown tab shows the newest other one that has a session', async () => {
  const { id } = await manager.createWorkspace('a', folder('a'))
  const withSession = await openTab(id)
  const bare = manager.createNewSessionRuntime(id)
  const shown = manager.createNewSessionRuntime(id)
  const pushes: unknown[] = []
  manager.onSessionRuntime(({ runtimeId, closed }) => pushes.push([runtimeId, closed ?? false]))
  pushes.length = 0
  const result = await manager.closeSessionRuntime(shown.runtimeId)
  expect(result).toMatchObject({
    replacementSessionPath: withSession.sessionPath,
    empty: true,
    sessionPath: null,
  })
  expect(pushes).toEqual([
    [shown.runtimeId, true],
    [withSession.runtimeId, false],
  ])
  expect(await manager.closeSessionRuntime(bare.runtimeId)).toMatchObject({
    replacementSessionPath: null,
  })
})

test('a session file belongs to one tab', async () => {
  const { id } = await manager.createWorkspace('a', folder('a'))
  const owner = await openTab(id)
  await manager.promptSessionRuntime(owner.runtimeId, 'help')
  const { sessionPath } = owner
  await eventually(() => expect(existsSync(sessionPath ?? '')).toBe(true))
  const other = manager.createNewSessionRuntime(id)
  const refused = await manager.startSessionRuntime(other.runtimeId, {
    ...options(),
    sessionPath: sessionPath ?? '',
  })
  expect(refused).toMatchObject({ activity: 'failed', status: 'stopped', sessionPath: null })
  expect(manager.getSessionRuntimeForPath(sessionPath ?? '')?.runtimeId).toBe(owner.runtimeId)
})

test('a refused task prompt fails with its reason until the next run', async () => {
  const { id } = await manager.createWorkspace('a', folder('a'))
  const tab = await openTab(id, {
    on: { prompt: [[{ reply: { success: false, error: 'no key' } }]] },
  })
  await manager.promptSessionRuntime(tab.runtimeId, 'help')
  const info = () => manager.getSessionRuntime(tab.runtimeId)
  expect(info()).toMatchObject({ activity: 'failed', promptRefusal: 'no key' })
  await manager.promptSessionRuntime(tab.runtimeId, 'help')
  await eventually(() => expect(info()?.activity).toBe('completed'))
  expect(info()).not.toHaveProperty('promptRefusal')
})

test('the late result of the turn before settles no task prompt', async () => {
  setVellExecutableOverride(await qorAgent(sandbox.path('bin')), 'qor')
  onTestFinished(async () => setVellExecutableOverride(await vellAgent(), 'vell'))
  const { id } = await manager.createWorkspace('a', folder('a'))
  const event = (type: string) => ({ send: { type } })
  const { runtimeId } = await openTab(id, {
    on: {
      prompt: [
        [event('agent_start'), event('agent_end'), { reply: {} }],
        [event('prompt_result'), { reply: { success: false, error: 'no key' } }],
      ],
    },
  })
  await manager.promptSessionRuntime(runtimeId, 'help')
  expect(await manager.promptSessionRuntime(runtimeId, 'go on')).toBe('no key')
  expect(manager.getSessionRuntime(runtimeId)?.activity).toBe('failed')
})

test.each(['vell', 'qor'] as const)(
  'a turn is marked by how its last answer ended (%s)',
  async (engine) => {
    if (engine === 'qor') {
      setVellExecutableOverride(await qorAgent(sandbox.path('bin')), 'qor')
      onTestFinished(async () => setVellExecutableOverride(await vellAgent(), 'vell'))
    }
    const { id } = await manager.createWorkspace('a', folder('a'))
    const failing = { run: [{ say: 'Half' }, { fail: 'overloaded' }] }
    const retry = (event: string) => ({ send: { type: `auto_retry_${event}`, success: true } })
    const { runtimeId } = await openTab(id, {
      on: {
        prompt: [
          [failing],
          [{ run: [{ say: 'Half' }, { wait: 'forever' }] }],
          [failing, retry('start'), { run: [{ say: 'Whole' }] }, retry('end')],
          [failing, retry('start'), { wait: 'forever' }],
          [failing],
          [{ reply: {} }, { exit: 1 }],
        ],
      },
    })
    const marks: unknown[] = []
    manager.onSessionRuntime(({ activity }) => {
      if (activity !== marks.at(-1)) marks.push(activity)
    })
    const expectMarks = async (...expected: unknown[]) => {
      await eventually(() => expect(marks).toEqual(expected))
      marks.splice(0, marks.length - 1)
    }
    const prompt = () => manager.promptSessionRuntime(runtimeId, 'go').catch(() => {})
    const restart = () =>
      manager.restartSessionRuntime(runtimeId, options(), { keepActivity: true })

    await prompt()
    await expectMarks(null, 'working', 'failed')
    await prompt()
    await expectMarks('failed', 'working')
    const stop = () => manager.getSessionManager(runtimeId)!.sendCommand({ type: 'abort' })
    await stop()
    await expectMarks('working', 'completed')
    await prompt()
    await expectMarks('completed', 'working', 'failed', 'working', 'completed')
    await prompt()
    await expectMarks('completed', 'working', 'failed', 'working')
    // This agent doesn't tell that it gives up.
    await stop()
    await expectMarks('working', 'failed')
    await prompt()
    await expectMarks('failed', 'working', 'failed')
    // That its agent is gone is news of its own.
    await prompt()
    await expectMarks('failed', null, 'failed')
    await restart()
    expect(manager.getSessionRuntime(runtimeId)).toMatchObject({
      status: 'running',
      activity: 'failed',
    })
  },
)

test('a worktree tab is made, found again by its task, and kept while it holds work', async () => {
  const source = folder('app')
  await manager.createWorkspace('app', source)
  const taskPrompt = 'Fix  the Login'
  const tab = await manager.createWorktreeWorkspace({ name: 'Überfix', taskPrompt })
  expect(tab).toMatchObject({ branch: expect.stringMatching(/^vell\/uberfix-/) })
  expect(await manager.createWorktreeWorkspace({ taskPrompt: 'fix the login ' })).toBe(tab)

  writeFileSync(join(tab.path, 'work.txt'), 'precious')
  expect(await manager.removeWorkspace(tab.id)).toEqual({ preservedWorktreePaths: [tab.path] })
  expect(existsSync(join(tab.path, 'work.txt'))).toBe(true)

  const clean = await manager.createWorktreeWorkspace({ taskPrompt: 'another' })
  const hadFolder: boolean[] = []
  manager.onWorkspaceClosing(async () => {
    // As a shell that takes its time: it ends in its folder.
    await sleep(500)
    hadFolder.push(existsSync(clean.path))
  })
  const removals = [manager.removeWorkspace(clean.id), manager.removeWorkspace(clean.id)]
  const opened = openTab(clean.id)
  expect(await Promise.all(removals)).toEqual([
    { worktreeRemoved: true },
    { worktreeRemoved: true },
  ])
  expect(existsSync(clean.path)).toBe(false)
  expect(hadFolder).toEqual([true, false])
  // Refused, stopped while it started, or stopped after that where git took longer than the start.
  const { status, pid } = await opened
  expect(status === 'running' && isAlive(pid!)).toBe(false)
  expect(manager.getSessionRuntimes(clean.id)).toEqual([])
})

test('isolated tasks go with their project that was moved, and not with a copy of it', async () => {
  const source = folder('app')
  const copy = `${source}-copy`
  const { id } = await manager.createWorkspace('app', source)
  const tab = await manager.createWorktreeWorkspace()
  const members = [{ name: 'app', sourcePath: source, role: 'main' as const }]
  const set = { id: 'set', name: 'Set', createdAt: 0, updatedAt: 0, members }
  const linked = await manager.createLinkedTaskWorkspace(set, { mode: 'isolated' })
  cpSync(source, copy, { recursive: true })
  const { id: copyId } = await manager.createWorkspace('copy', copy)
  sandbox.write(tab.path, { 'work.txt': 'precious' })
  sandbox.commit(tab.path, 'Work')
  const lastCommit = () => sandbox.git(tab.path, 'log', '-1', '--format=%s')

  renameSync(copy, `${copy}-1`)
  await manager.changeWorkspacePath(copyId, `${copy}-1`)
  expect(lastCommit()).toBe('Work')
  // Such as a notebook's, which the user hasn't allowed in the new folder yet.
  sandbox.git(source, 'config', 'filter.own.clean', 'cat')
  let at = source
  for (const next of [`${source}-1`, `${source}-2`]) {
    renameSync(at, next)
    await manager.changeWorkspacePath(id, next)
    expect(lastCommit()).toBe('Work')
    expect(sandbox.git(linked.path, 'status', '--short')).toBe('')
    at = next
  }
})

const openTask = (task: string) =>
  manager.createWorktreeWorkspace({ name: task.split('\n')[0]!, taskPrompt: task })

test('a task never gets the worktree of another one that is called alike', async () => {
  const source = folder('app')
  await manager.createWorkspace('app', source)
  const long = 'Tidy up the folder with all the things that nobody has used'
  const tasks = [
    ...['Fix login', 'Fix', 'fix: login!', '修复登录问题', '增加测试'],
    ...['修复登录页面的 bug', '修复购物车结算金额的 bug', 'Bug'],
    ...['Fix this bug:\nlogin fails', 'Fix this bug:\nsums are wrong', 'Fix this bug:'],
    ...[`${long} since May`, `${long} since June`],
  ]
  const set = {
    ...{ id: 'set', name: 'Ship it', createdAt: 0, updatedAt: 0 },
    members: [{ name: 'app', sourcePath: source, role: 'main' as const }],
  }
  const linked = await manager.createLinkedTaskWorkspace(set, { mode: 'isolated' })
  const paths = new Set([linked.path])
  for (const task of [linked.name, ...tasks]) paths.add((await openTask(task)).path)
  expect(paths.size).toBe(tasks.length + 2)

  const [first, other, again] = await Promise.all(
    ['Add a test', 'Add: a test', 'Add a test'].map(openTask),
  )
  expect(other?.path).not.toBe(first?.path)
  expect(again).toBe(first)
})

test('a worktree that outlived its tab is found again by a task that its branch spells', async () => {
  await manager.createWorkspace('app', folder('app'))
  const tasks = ['Write the guide', '写 docs', 'See this:\nit is slow']
  const left: string[] = []
  for (const task of tasks) {
    const { id, path } = await openTask(task)
    writeFileSync(join(path, 'work.txt'), 'precious')
    await manager.removeWorkspace(id)
    left.push(path)
  }
  expect(await openTask('write the guide!')).toMatchObject({ path: left[0], managed: false })
  for (const task of ['读 docs', 'See this:\nit is loud']) {
    expect(left).not.toContain((await openTask(task)).path)
  }
})

test('a worktree of the user is never handed to an agent', async () => {
  const source = folder('app')
  await manager.createWorkspace('app', source)
  const own = sandbox.path(`own-${round}`)
  sandbox.git(source, 'worktree', 'add', '-q', '-b', 'feature/login', own)
  const tab = await manager.createWorktreeWorkspace({ taskPrompt: 'finish feature/login' })
  expect(tab.path).not.toBe(own)
  expect(tab).toMatchObject({ managed: true })
})

test('workspaces are there again after a restart, the last one used first', async () => {
  const first = await manager.createWorkspace('a', folder('a'))
  const second = await manager.createWorkspace('b', folder('b'))
  expect(await manager.createWorkspace('again', `${first.path}/`)).toBe(first)
  await sleep(5)
  manager.setActiveWorkspace(second.id)
  await manager.renameWorkspace(second.id, 'bb')

  const next = new WorkspaceManager()
  await next.initialize()
  expect(next.getActiveWorkspaceId()).toBe(second.id)
  expect(next.getWorkspaces().map(({ name }) => name)).toEqual(['bb', 'a'])
  next.stopAll()
})

test('a linked task works in a checkout of each repository and tells its agent where', async () => {
  const [main, linked, third] = [folder('main'), folder('linked'), folder('third')]
  const set = {
    id: 'set',
    name: 'Both',
    createdAt: 0,
    updatedAt: 0,
    members: [
      { name: 'main', sourcePath: main, role: 'main' as const },
      { name: 'linked', sourcePath: linked, role: 'linked' as const },
    ],
  }
  const task = await manager.createLinkedTaskWorkspace(set, { mode: 'isolated' })
  await manager.addRepoToLinkedTask(task.id, third)
  await expect(manager.addRepoToLinkedTask(task.id, third)).rejects.toThrow('already in the task')
  await manager.startVellForWorkspace(task.id, options())
  const [start] = starts()
  expect(JSON.stringify(start)).toContain('vell-desktop-repo-set.ts')
  expect(JSON.stringify(start)).toContain(`repo-maps/${task.id}.json`)

  manager.focusLinkedRepo(task.id, 'linked')
  expect(manager.getPanelRoot(task.id)).toBe(task.linkedTask.repos[1]?.workPath)
  expect(await manager.removeWorkspace(task.id)).toEqual({ worktreeRemoved: true })
  expect(task.linkedTask.repos.some(({ workPath }) => existsSync(workPath))).toBe(false)
})
