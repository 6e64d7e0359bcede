import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { qorAgent, readCommands, readLog, scriptEnv } from '../../../dev/agent/testing'
import { eventually } from '../../../test/eventually'
import { gitSandbox } from '../../../test/git'
import { gone } from '../../../test/processes'
import { request } from '../../../test/requests'
import { resetVellResolution } from '../../agent/find/cli'
import { saveAppSettings } from '../../settings/app-settings'
import { openWorkspaces } from '../testing'
import type { WorkspaceManager } from '../workspace-manager'
import { registerVellHandlers } from './agent-handlers'

const sandbox = gitSandbox()
const logFile = () => sandbox.path('agent.log')
const entries = (event: string) => readLog(logFile()).filter((entry) => entry.event === event)
let manager: WorkspaceManager

beforeAll(async () => {
  manager = await openWorkspaces(sandbox.path('data'))
  registerVellHandlers({
    workspaceManager: manager,
    getActiveVell: () => manager.requireActiveVellManager(),
  })
})
afterAll(async () => {
  manager.stopAll()
  for (const { pid } of entries('start')) await gone(pid)
})

test('without a workspace there is nothing to start, and a stop is no failure', async () => {
  const stopped = { status: 'stopped', pid: null, error: null, engine: 'vell', startupPhase: null }
  expect(await request('vell:stop')).toEqual(stopped)
  expect(await request('vell:status')).toEqual(stopped)
  await expect(request('vell:start')).rejects.toThrow('No active workspace')
  await expect(request('vell:abort')).rejects.toThrow('No active workspace or Vell not running')
})

test('an agent starts in its workspace and hears what the user says', async () => {
  const folder = sandbox.repo('project')
  const other = sandbox.repo('other')
  await manager.createWorkspace('project', folder)
  const env = scriptEnv({}, logFile())
  expect(await request('vell:start', { cwd: other, env })).toMatchObject({ status: 'running' })
  expect(entries('start').at(-1)?.cwd).toBe(folder)

  const image = { type: 'image' as const, mimeType: 'image/png', data: 'AA==' }
  await request('vell:prompt', 'one', { images: [image], streamingBehavior: '' })
  await request('vell:steer', 'two', [])
  await request('vell:bash', 'echo three')
  const heard = entries('command').map(({ command }) => command)
  expect(heard).toEqual(
    expect.arrayContaining([
      { type: 'prompt', message: 'one', images: [image], id: expect.any(String) },
      { type: 'steer', message: 'two', id: expect.any(String) },
      { type: 'bash', command: 'echo three', id: expect.any(String) },
    ]),
  )
  await expect(request('vell:prompt', 1 as never)).rejects.toThrow('message must be a string')

  expect(await request('vell:restart', { cwd: other, env })).toMatchObject({ status: 'running' })
  expect(entries('start').at(-1)?.cwd).toBe(other)
  await request('vell:stop')
  await expect(request('vell:abort')).rejects.toThrow('Vell process is not running')
})

test('a stop is over only when the turn is, also if the agent answers earlier', async () => {
  const env = scriptEnv(
    {
      on: {
        prompt: [
          [{ run: [{ wait: 'forever' }] }],
          [{ run: [{ wait: 'forever' }] }],
          [{ run: [{ wait: 3000 }] }],
        ],
        abort: [{ reply: {} }, { wait: 300 }, { ordinary: true }],
      },
    },
    logFile(),
  )
  await request('vell:start', { env })
  onTestFinished(() => void request('vell:stop'))
  const agent = manager.requireActiveVellManager()
  const isStreaming = async () => (await agent.sendCommand({ type: 'get_state' })).data?.isStreaming
  await request('vell:prompt', 'one')
  await request('vell:abort')
  expect(await isStreaming()).toBe(false)

  // The next turn begins at once.
  await request('vell:prompt', 'two')
  agent.once('agent_end', () => void request('vell:prompt', 'three'))
  await request('vell:abort')
  expect(await isStreaming()).toBe(true)
})

test('no agent starts in another folder when that of its workspace is gone', async () => {
  const folder = sandbox.repo('deleted')
  const { id } = await manager.createWorkspace('deleted', folder)
  manager.setActiveWorkspace(id)
  rmSync(folder, { recursive: true })
  const status = await request('vell:start', { env: scriptEnv({}, logFile()) })
  expect(status).toMatchObject({ status: 'error', error: expect.stringContaining(folder) })
})

test('a workspace that moves while its agent is searched for gets none in the old folder', async () => {
  const { id } = await manager.createWorkspace('moved', sandbox.repo('before'))
  manager.createNewSessionRuntime(id)
  const [asked, answered] = [sandbox.path('asked'), sandbox.path('answered')]
  const wait = `echo > '${asked}'\nuntil [ -e '${answered}' ]; do sleep 0.05; done`
  writeFileSync(sandbox.path('shell'), `#!/bin/sh\n${wait}\n`, { mode: 0o755 })
  vi.stubEnv('SHELL', sandbox.path('shell'))
  onTestFinished(() => void vi.unstubAllEnvs())
  resetVellResolution()
  const before = entries('start').length
  const starting = request('vell:start', { env: scriptEnv({}, logFile()) })
  await eventually(() => expect(existsSync(asked)).toBe(true))
  await manager.changeWorkspacePath(id, sandbox.repo('after'))
  writeFileSync(answered, '')
  expect(await starting).toMatchObject({ status: 'stopped' })
  expect(entries('start')).toHaveLength(before)
})

test('a task that is stopped before its agent has it comes back and is never run', async () => {
  const { id } = await manager.createWorkspace('launched', sandbox.repo('launched'))
  const { runtimeId } = manager.createNewSessionRuntime(id)
  const returned: unknown[] = []
  manager.onSessionRuntime(({ returnedTask, activity }) => {
    if (returnedTask !== undefined) returned.push([returnedTask, activity])
  })
  const answered = sandbox.path('state-answered')
  const env = scriptEnv(
    {
      on: {
        get_state: [[{ wait: { file: answered } }, { ordinary: true }]],
        prompt: [{ run: [{ wait: 'forever' }] }],
      },
    },
    logFile(),
  )
  const launch = (task: string) =>
    manager.runSessionTask(runtimeId, task, () => manager.startSessionRuntime(runtimeId, { env }))
  const info = () => manager.getSessionRuntime(runtimeId)

  const first = launch('early')
  await eventually(() => expect(info()?.status).toBe('running'))
  expect(await request('vell:abort')).toEqual({ success: true })
  expect(returned).toEqual([['early', null]])
  writeFileSync(answered, '')
  await first
  expect(info()).toMatchObject({ status: 'running', activity: null })

  await launch('late')
  await request('vell:abort')
  await eventually(() => expect(info()?.activity).toBe('completed'))
  expect(returned).toHaveLength(1)
  const prompts = readCommands(logFile(), 'prompt').map(({ message }) => message)
  expect(prompts).toContain('late')
  expect(prompts).not.toContain('early')
})

async function installQor(): Promise<void> {
  await qorAgent(sandbox.path('bin'))
  process.env.PATH = `${sandbox.path('bin')}:${process.env.PATH}`
  resetVellResolution()
}

test('a restart stays in the session of its tab, and opens a fresh one where there is none', async () => {
  await installQor()
  const env = scriptEnv({ on: { prompt: [{ run: [{ say: 'Yes.' }] }] } }, logFile())
  const { id } = await manager.createWorkspace('restarted', sandbox.repo('restarted'))
  manager.setActiveWorkspace(id)
  const openSession = async () => {
    const { runtimeId } = manager.createNewSessionRuntime(id)
    await manager.startSessionRuntime(runtimeId, { env, engine: 'qor' })
    await manager.promptSessionRuntime(runtimeId, 'help')
    const info = () => manager.getSessionRuntime(runtimeId)!
    await eventually(() => expect(info().activity).toBe('completed'))
    return info()
  }
  const [older, newer] = [await openSession(), await openSession()]
  await manager.closeSessionRuntime(newer.runtimeId)
  await manager.sessionRuntimeExited(newer.runtimeId)
  // The first one leaves this session as the last that was written, though not the last that was used.
  for (const _press of [1, 2]) {
    expect(await request('vell:restart', { env })).toMatchObject({ status: 'running' })
    expect(manager.getSessionRuntimes(id)).toMatchObject([
      { runtimeId: older.runtimeId, sessionPath: older.sessionPath },
    ])
  }

  await manager.closeSessionRuntime(older.runtimeId)
  expect(await request('vell:restart', { env })).toMatchObject({ status: 'running' })
  const [fresh, ...others] = manager.getSessionRuntimes(id)
  expect(others).toEqual([])
  expect([older.sessionPath, newer.sessionPath]).not.toContain(fresh?.sessionPath)
})

test('a session goes on with its own agent and the tools of that one', async () => {
  const env = scriptEnv({}, logFile())
  await installQor()
  const { id } = await manager.createWorkspace('both', sandbox.repo('both'))
  const { runtimeId } = manager.createNewSessionRuntime(id)
  await manager.startSessionRuntime(runtimeId, { env, engine: 'qor' })
  await manager.promptSessionRuntime(runtimeId, 'help')
  await eventually(() => {
    expect(existsSync(manager.getSessionRuntime(runtimeId)?.sessionPath ?? '')).toBe(true)
  })

  await saveAppSettings({ permissionMode: 'plan-readonly' })
  expect(await request('vell:restart', { env })).toMatchObject({ engine: 'qor' })
  expect(entries('start').at(-1)).toMatchObject({
    args: expect.arrayContaining([expect.stringMatching(/^read,grep,glob,/)]),
    env: { VELL_DESKTOP_AGENT_LABEL: 'QOR' },
  })
})
