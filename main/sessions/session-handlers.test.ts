import {
  chmodSync,
  existsSync,
  mkdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { scriptEnv } from '../../dev/agent/testing'
import { DEFAULT_SETTINGS } from '../../shared/settings/app-settings'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { isAlive, listProcesses } from '../../test/processes'
import { request } from '../../test/requests'
import { SessionTabs } from '../workspaces/runtimes/session-tabs'
import { applySettings } from '../workspaces/runtimes/start-options'
import { closeWorkspaces, openWorkspaces } from '../workspaces/testing'
import { WorkspaceManager } from '../workspaces/workspace-manager'
import { ArchivedSessionsManager } from './archived-sessions'
import { sanitizePath } from './project-folders'
import { sessionIdOf } from './session-folders'
import { registerSessionHandlers } from './session-handlers'

const { path, repo, write } = gitSandbox()
const captured: string[] = []
const forgotten: string[] = []
let manager: WorkspaceManager
let round = 0

beforeAll(async () => {
  Object.assign(process.env, {
    VELL_CODING_AGENT_DIR: path('vell'),
    QOR_CODING_AGENT_DIR: path('qor'),
    // A trash of our own, so that none of the machine's is used.
    PATH: `${path('bin')}:${process.env.PATH}`,
    ...scriptEnv({}),
  })
  write(path('bin'), { trash: '#!/bin/sh\nexit 1\n', gio: '#!/bin/sh\nexit 1\n' })
  for (const name of ['trash', 'gio']) chmodSync(path('bin', name), 0o755)
  manager = await openWorkspaces(path('data'))
  const archivedSessions = new ArchivedSessionsManager()
  registerSessionHandlers({
    workspaceManager: manager,
    getActiveVell: () => manager.requireActiveVellManager(),
    archivedSessions,
    tabs: new SessionTabs(manager, {
      captureBeforeDelete: async (sessionPath) => void captured.push(sessionPath),
      async forget(sessionId) {
        forgotten.push(sessionId)
        await archivedSessions.unarchive(sessionId)
      },
    }),
  })
})
beforeEach(() => {
  captured.length = 0
  forgotten.length = 0
})
afterAll(() => closeWorkspaces(manager))

async function workspace() {
  const folder = repo(`app-${++round}`, { a: 'a' })
  const created = await manager.createWorkspace('app', folder)
  manager.setActiveWorkspace(created.id)
  return created
}

function taskIn(folder: string) {
  const member = { name: 'main', sourcePath: folder, role: 'main' } as const
  const set = { id: 's', name: 's', members: [member], createdAt: 1, updatedAt: 1 }
  return manager.createLinkedTaskWorkspace(set, { mode: 'inPlace' })
}

/** What another start of the application reads. */
async function restarted() {
  const again = new WorkspaceManager()
  await again.initialize()
  again.stopAll()
  return again
}

const header = (extra = {}) => ({ type: 'session', id: 'h', ...extra })
const says = (content: string) => ({ type: 'message', id: 'm', message: { role: 'user', content } })

/** A stored session, `age` seconds old. */
function stored(root: string, project: string, name: string, lines: object[], age = 0): string {
  const folder = path(root, 'sessions', project)
  const file = join(folder, `${name}.jsonl`)
  mkdirSync(folder, { recursive: true })
  writeFileSync(file, lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  const time = Date.now() / 1000 - age
  utimesSync(file, time, time)
  return file
}

const running = (runtimeId: string) =>
  eventually(() => {
    const info = manager.getSessionRuntime(runtimeId)
    expect(info).toMatchObject({ status: 'running', sessionPath: expect.any(String) })
    return info!
  })

test('the list shows both agents, newest first, under the right projects', async () => {
  expect(await request('session:list')).toEqual([])
  const { path: folder, name } = await workspace()
  const own = sanitizePath(folder)
  const lines = [header({ cwd: '/srv/shop' }), says('Hello')]
  stored('vell', own, 'own', lines, 10)
  stored('vell', '--srv-old--', 'old', [header(), says('Hi')], 30)
  stored('vell', own, 'empty', [header()])
  stored('qor', '-code-shop', 'shop', lines, 20)
  stored('vell', `2026-01-02T03-04-05-678Z_${'a'.repeat(36)}`, 'artifact', lines)
  symlinkSync(path('vell/sessions', own), path('vell/sessions/--link--'))
  const list = await request('session:list-all')
  expect(
    list.map((entry) => [entry.sessionId, entry.engine, entry.projectPath, entry.projectName]),
  ).toEqual([
    ['own', 'vell', folder, name],
    ['shop', 'qor', '/srv/shop', 'shop'],
    ['old', 'vell', '/srv/old', 'old'],
  ])
  expect(list[0]).toMatchObject({ preview: 'Hello', vellSessionId: 'h', contentState: 'non-empty' })
  expect((await request('session:get-lineage')).map(({ sessionId }) => sessionId)).toContain(
    'empty',
  )
})

test('the shown project lists its own sessions, however many are newer and wherever it moves', async () => {
  const { id, path: folder, name } = await workspace()
  const lines = [header({ cwd: folder }), says('x')]
  const own = stored('vell', sanitizePath(folder), 'long ago', lines, 1e7)
  const busy = [header(), says('x')]
  for (let index = 0; index < 100; index++) stored('vell', '--srv-busy--', `${index}`, busy)
  onTestFinished(() => rmSync(path('vell/sessions/--srv-busy--'), { recursive: true }))
  const listed = async () => (await request('session:list')).find((entry) => entry.path === own)
  symlinkSync(dirname(folder), path('linked-parent'))
  await manager.changeWorkspacePath(id, path('linked-parent', basename(folder)))
  const task = await taskIn(folder)
  let at = folder
  for (const next of [`${folder}-1`, `${folder}-2`, folder]) {
    renameSync(at, next)
    await manager.changeWorkspacePath(id, next)
    if (at === folder) await manager.removeWorkspace(task.id)
    expect(await listed()).toMatchObject({ projectPath: next, projectName: name })
    at = next
  }
  expect(await (await restarted()).standingFolder(`${folder}-1`)).toBe(folder)
  await workspace()
  expect(await listed()).toBeUndefined()
})

test('a workspace resumes its newest session that holds something', async () => {
  const { path: folder } = await workspace()
  const project = sanitizePath(folder)
  const wanted = stored('vell', project, 'older', [header(), says('x')], 10)
  stored('vell', project, 'newer', [header()])
  stored('vell', project, 'cut off', [])
  expect(await request('session:resume-target', `${folder}/`)).toBe(wanted)
  expect(await request('session:resume-target', '/nowhere')).toBeNull()
})

test('a project and a task in its folder each resume their own session', async () => {
  const { id, path: folder } = await workspace()
  const store = (name: string, age: number) =>
    stored('vell', sanitizePath(folder), name, [header({ cwd: folder }), says('x')], age)
  const [older, ofProject, newer] = [store('older', 30), store('other', 20), store('newer', 10)]
  const task = await taskIn(folder)
  manager.setActiveWorkspace(task.id)
  const target = () => request('session:resume-target', folder)
  expect(await target()).toBeNull()
  for (const file of [newer, older]) {
    const { runtimeId } = await running((await request('session:switch', file)).runtimeId)
    await request('session:close-runtime', runtimeId)
  }
  expect(await target()).toBe(newer)
  const byQor = stored('qor', '-app', 'qor', [header({ cwd: folder }), says('x')])
  for (const shown of [task.id, id]) {
    manager.setActiveWorkspace(shown)
    const listed = await request('session:list')
    const own = listed.filter(({ path }) => [ofProject, byQor].includes(path))
    expect(own.map(({ projectName }) => projectName)).toEqual(['app', 'app'])
  }
  // A tab that is closed can leave one in front that was not the last to be active.
  task.lastActiveAt = Date.now() + 1000
  expect(await target()).toBe(ofProject)

  const afterRestart = async () => (await restarted()).getWorkspace(task.id)
  expect(await afterRestart()).toMatchObject({ sessions: [newer, older] })
  await request('session:switch', newer)
  expect(task.sessions).toEqual([older])
  await manager.removeWorkspace(id)
  expect(await manager.createWorkspace('project', folder)).toMatchObject({ kind: 'folder' })
  delete task.sessions
  await manager.renameWorkspace(task.id, 'older task')
  expect(await afterRestart()).toMatchObject({ sessions: [] })
  await manager.removeWorkspace(task.id)
})

test('what the steps of a workflow keep is not taken for the conversation', async () => {
  const { path: folder } = await workspace()
  const store = (file: string, name: string, age: number) => {
    const info = { type: 'session_info', name }
    return stored('vell', sanitizePath(folder), file, [header(), info, says('x')], age)
  }
  const settings = { ...DEFAULT_SETTINGS, resumeLastSession: true }
  const start = () => applySettings({ cwd: folder }, settings)
  store('step', 'workflow:tour-1a count files', 1)
  expect(await request('session:resume-target', folder)).toBeNull()
  expect(await start()).toMatchObject({ continueSession: false })

  const own = store('own', 'workflow: a new one', 9)
  expect(await request('session:resume-target', folder)).toBe(own)
  expect(await start()).toMatchObject({ continueSession: false, sessionPath: own })
})

test('sessions that a quit has closed are dated by the last work in them', async () => {
  const { path: folder } = await workspace()
  const ago = (seconds: number) => ({ timestamp: new Date(Date.now() - seconds * 1000).toJSON() })
  const exit = { type: 'custom', customType: 'session_exit', ...ago(0) }
  const said = (age: number, text = 'x') => ({ ...says(text), ...ago(age) })
  const store = (name: string, lines: object[], age: number) =>
    stored('vell', sanitizePath(folder), name, lines, age)
  const long = said(500, 'x'.repeat(400_000))
  store('long', [header(), said(900), long, exit, { type: 'model_change' }], 1)
  store('old', [header(ago(0)), said(400), exit, exit], 2)
  store('open', [header(), said(900), exit, said(900)], 300)
  store('fork', [header({ parentSession: 'old', ...ago(200) }), said(400), exit], 3)
  const last = store('last', [header(), said(100), exit], 4)

  const listed = (await request('session:list')).filter(({ projectPath }) => projectPath === folder)
  expect(listed.map(({ sessionId }) => sessionId)).toEqual(['last', 'fork', 'open', 'old', 'long'])
  expect(listed.at(-1)?.lastModified).toBe(Date.parse(long.timestamp))
  expect(await request('session:resume-target', folder)).toBe(last)
  const settings = { ...DEFAULT_SETTINGS, resumeLastSession: true }
  expect(await applySettings({ cwd: folder }, settings)).toMatchObject({
    sessionPath: last,
    continueSession: false,
  })
})

test('projects that share a session folder keep apart, a moved one keeps its sessions', async () => {
  const dashed = repo(`pair-${++round}`, { a: 'a' })
  const nested = repo(`pair/${round}`, { a: 'a' })
  const project = sanitizePath(dashed)
  expect(sanitizePath(nested)).toBe(project)
  const workspaces = [
    await manager.createWorkspace('dashed', dashed),
    await manager.createWorkspace('nested', nested),
  ]
  const moved = stored('vell', project, 'moved', [header({ cwd: '/before' }), says('x')], 20)
  const own = stored('vell', project, 'theirs', [header({ cwd: nested }), says('x')], 10)
  expect(await request('session:resume-target', dashed)).toBe(moved)
  expect(await request('session:resume-target', nested)).toBe(own)
  const listed = (await request('session:list-all')).find(({ path: file }) => file === own)
  expect(listed).toMatchObject({ projectPath: nested, projectName: 'nested' })

  const settings = { ...DEFAULT_SETTINGS, resumeLastSession: true }
  const start = (cwd: string) => applySettings({ cwd }, settings)
  expect(await start(dashed)).toMatchObject({ sessionPath: moved, continueSession: false })
  expect(await start(nested)).toMatchObject({ continueSession: true })
  for (const { id } of workspaces) await manager.removeWorkspace(id)
})

test('a project behind a link has the sessions of its folder, which opens no second time', async () => {
  const folder = repo(`linked-${++round}`, { a: 'a' })
  const link = path(`link-${round}`)
  symlinkSync(folder, link)
  const { id } = await manager.createWorkspace('linked', link)
  manager.setActiveWorkspace(id)
  const lines = [header({ cwd: folder }), says('x')]
  // The folder itself stood there once.
  stored('vell', sanitizePath(link), 'before', [header({ cwd: link }), says('x')], 10)
  const own = stored('vell', sanitizePath(folder), 'behind', lines)
  stored('qor', '-linked', 'variant', lines)
  const listed = async () => {
    const list = await request('session:list')
    return list.filter(({ sessionId }) => ['behind', 'variant'].includes(sessionId))
  }
  expect(await request('session:resume-target', link)).toBe(own)
  const project = { projectPath: link, projectName: 'linked' }
  expect(await listed()).toMatchObject([project, project])

  expect(await manager.createWorkspace('again', folder)).toMatchObject({ id })
  await manager.removeWorkspace(id)
})

test.each(['worktree', 'linked task'])(
  'the conversation of a closed %s goes on in its project',
  async (kind) => {
    const { path: folder, name } = await workspace()
    // Its worktrees would stand in the same folder.
    const twin = await manager.createWorkspace('twin', repo(`twin/${basename(folder)}`))
    const member = { name: 'main', sourcePath: folder, role: 'main' } as const
    const set = { id: 's', name: 's', members: [member], createdAt: 1, updatedAt: 1 }
    const tab =
      kind === 'worktree'
        ? await manager.createWorktreeWorkspace()
        : await manager.createLinkedTaskWorkspace(set, { mode: 'isolated' })
    const lines = [header({ cwd: tab.path }), says('Hello')]
    const file = stored('vell', sanitizePath(tab.path), `tab-${round}`, lines)
    const listed = async () => (await request('session:list')).find((entry) => entry.path === file)
    expect(await listed()).toMatchObject({ projectPath: tab.path })
    await manager.removeWorkspace(tab.id)
    expect(await listed()).toMatchObject({ projectPath: folder, projectName: name })
    // A list from before the tab was closed still names its folder.
    expect(await manager.createWorkspace('gone', tab.path)).toMatchObject({ path: folder })

    const restarted = new WorkspaceManager()
    await restarted.initialize()
    expect(await restarted.standingFolder(tab.path)).toBe(folder)
    restarted.stopAll()
    await manager.removeWorkspace(twin.id)
  },
)

test('a conversation can be read where no agent starts', async () => {
  const { path: folder } = await workspace()
  const lines = [header({ cwd: folder }), says('Hello')]
  const file = stored('vell', sanitizePath(folder), 'homeless', lines)
  rmSync(folder, { recursive: true })
  const { runtimeId } = await request('session:switch', file)
  await eventually(() =>
    expect(manager.getSessionRuntime(runtimeId)).toMatchObject({ status: 'error' }),
  )
  const messages = [{ role: 'user', content: 'Hello' }]
  expect(await request('session:get-messages')).toMatchObject({ success: true, data: { messages } })
  expect(await request('session:get-history')).toMatchObject({ messages })
})

test('a new tab that nobody used takes its file with it, a used one stays', async () => {
  await workspace()
  const unused = await running((await request('session:new')).runtimeId)
  expect(listProcesses(unused.pid!)[0]?.command).toContain('vell-desktop-permissions.ts')
  mkdirSync(dirname(unused.sessionPath!), { recursive: true })
  writeFileSync(unused.sessionPath!, `${JSON.stringify(header())}\n`)
  expect(await request('session:close-runtime', unused.runtimeId)).toMatchObject({ deleted: true })
  expect(existsSync(unused.sessionPath!)).toBe(false)
  expect([captured, forgotten]).toEqual([[unused.sessionPath], [sessionIdOf(unused.sessionPath!)]])

  const { id } = manager.getActiveWorkspace()!
  const task = await request('session:launch-task', { workspaceId: id, prompt: 'help' })
  await eventually(() =>
    expect(manager.getSessionRuntime(task.runtimeId)?.activity).toBe('completed'),
  )
  const closed = await request('session:close-runtime', task.runtimeId)
  expect(closed).toMatchObject({ deleted: false, empty: false })
  expect(existsSync(closed?.sessionPath ?? '')).toBe(true)
})

test('a tab nobody has written in opens again after its agent was stopped', async () => {
  await workspace()
  const { runtimeId } = await request('session:new')
  const { sessionPath } = await running(runtimeId)
  manager.stopSessionRuntime(runtimeId)
  await eventually(() => expect(manager.getSessionRuntime(runtimeId)?.status).toBe('stopped'))
  expect(existsSync(sessionPath!)).toBe(false)
  expect(await request('session:switch', sessionPath!)).toMatchObject({ runtimeId, active: true })
  await running(runtimeId)
})

test('an open session answers for itself and can be deleted for good', async () => {
  const { path: folder } = await workspace()
  const file = stored('vell', sanitizePath(folder), 'open', [header({ cwd: folder }), says('One')])
  await expect(request('session:switch', file, '/other')).rejects.toThrow('does not match')
  await expect(request('session:switch', join(folder, 'a'))).rejects.toThrow(
    'sessionPath must point to',
  )
  // An agent that is slow to end could write the file anew.
  vi.stubEnv('VELL_AGENT_SCRIPT', JSON.stringify({ stubborn: true }))
  onTestFinished(() => void vi.unstubAllEnvs())
  const { runtimeId } = await request('session:switch', file, `${folder}/`)
  const { pid } = await running(runtimeId)
  expect((await request('session:get-state'))?.success).toBe(true)
  expect((await request('session:get-history', '2' as never))?.messages).toMatchObject([
    { content: 'One' },
  ])
  expect((await request('session:get-messages'))?.data?.totalMessageCount).toBe(1)
  expect((await request('session:set-name', 'Named')).success).toBe(true)

  await request('session:archive', 'open')
  expect(Object.keys(await request('session:list-archived'))).toEqual(['open'])
  const deleted = await request('session:delete', file)
  expect(isAlive(pid!)).toBe(false)
  expect(deleted).toEqual({ ok: true, method: 'unlink', replacementSessionPath: null })
  expect(existsSync(file)).toBe(false)
  expect(await request('session:list-archived')).toEqual({})
  expect(manager.getSessionRuntime(runtimeId)).toBeNull()
  expect(await request('session:delete', file)).toMatchObject({ ok: true, method: 'trash' })
})

test('a link among the sessions leads neither a delete nor an agent out of there', async () => {
  await workspace()
  const outside = path('mine.jsonl')
  writeFileSync(outside, `${JSON.stringify(header())}\n`)
  mkdirSync(path('vell/sessions'), { recursive: true })
  symlinkSync(path(), path('vell/sessions/out'))
  const file = path('vell/sessions/out/mine.jsonl')
  await expect(request('session:delete', file)).rejects.toThrow('must be inside')
  await expect(request('session:switch', file)).rejects.toThrow('sessionPath must point to')
  expect(existsSync(outside)).toBe(true)
})

test.each([
  ['/x/a.txt', 'sessionPath must point to a .jsonl session file'],
  ['/x/a.jsonl', 'sessionPath must be inside the Vell sessions directory'],
  [5 as never, 'sessionPath must be a string'],
])('%s is not deleted', async (file, message) => {
  await expect(request('session:delete', file)).rejects.toThrow(message)
})
