import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest'
import {
  type AgentScript,
  qorAgent,
  readCommands,
  readLog,
  scriptEnv,
  vellAgent,
} from '../../dev/agent/testing'
import type { WorkflowAction, WorkflowRun } from '../../shared/types/workflows'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { request } from '../../test/requests'
import { globalRunFolder, localRunFolder, writeRun, writeSession } from '../../test/workflow-runs'
import { setVellExecutableOverride } from '../agent/find/cli'
import { workspaceTrustStore } from '../settings/workspace-trust'
import { followPermissionMode } from '../workspaces/runtimes/permission-mode'
import { closeWorkspaces, openWorkspaces } from '../workspaces/testing'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { workflowSettingsPath } from './projects/folders'
import { RunOwners } from './run-owners'
import { spareWorkflowSessions } from './spare-sessions'
import { registerWorkflowHandlers } from './workflow-handlers'

const sandbox = gitSandbox()
const logFile = () => sandbox.path('agent.log')
let manager: WorkspaceManager
let workspaceId: string
let runs: string

beforeAll(async () => {
  manager = await openWorkspaces(sandbox.path('data'))
  const services = { workspaceManager: manager, runOwners: new RunOwners(manager) }
  registerWorkflowHandlers(services)
  spareWorkflowSessions(services)
  const folder = sandbox.repo('project')
  workspaceId = (await manager.createWorkspace('project', folder)).id
  runs = globalRunFolder(process.env.HOME!, folder)
})
afterEach(async () => {
  for (const { runtimeId } of manager.getSessionRuntimes()) {
    await manager.closeSessionRuntime(runtimeId)
    await manager.sessionRuntimeExited(runtimeId)
  }
})
afterAll(() => closeWorkspaces(manager))

function openTab(script: AgentScript = {}) {
  const { runtimeId } = manager.createNewSessionRuntime(workspaceId)
  return manager.startSessionRuntime(runtimeId, {
    model: 'swift',
    env: scriptEnv(script, logFile()),
  })
}

async function outcome(runId: string, action: WorkflowAction, workspace = workspaceId) {
  const result = await request('workflow:control', workspace, runId, action)
  return result.ok ? 'ok' : result.reason
}

test('a stop or a resume reaches the session of the run, or tells why not', async () => {
  const refused = [{ reply: { success: false, error: 'No such run' } }]
  const own = await openTab({ on: { prompt: [[{ reply: {} }], refused, [{ exit: 1 }]] } })
  const commands = [{ name: 'workflows', source: 'prompt' }]
  const plain = await openTab({ on: { get_commands: [{ reply: { data: { commands } } }] } })
  writeRun(runs, 'own', { status: 'paused', sessionId: own.sessionId })
  writeRun(runs, 'over', { status: 'completed', sessionId: own.sessionId })
  writeRun(runs, 'plain', { status: 'running', sessionId: plain.sessionId })
  writeRun(runs, 'closed', { status: 'running', sessionId: 'closed' })
  writeRun(runs, 'unknown', { status: 'running' })
  const content = [{ role: 'user', content: 'Hi' }]
  const folder = manager.getWorkspace(workspaceId)!.path
  writeSession(process.env.HOME!, folder, '2026_closed', undefined, content)

  expect(await outcome('own', 'stop', 'ws-unknown')).toBe('no-vell')
  expect(await outcome('unknown', 'stop')).toBe('no-vell')
  expect(await outcome('closed', 'stop')).toBe('session-closed')
  expect(await outcome('over', 'resume')).toBe('status-not-permitted')
  expect(await outcome('plain', 'resume')).toBe('status-not-permitted')
  expect(await outcome('own x', 'stop')).toBe('status-not-permitted')
  expect(await outcome('plain', 'stop')).toBe('extension-missing')
  await expect(outcome('own', 'run' as never)).rejects.toThrow('are required')
  expect(readCommands(logFile(), 'prompt')).toEqual([])

  // A bare reply doesn't say that no turn follows.
  expect(await outcome('own', 'resume')).toBe('ok')
  expect(readCommands(logFile(), 'prompt')).toMatchObject([{ message: '/workflows resume own' }])
  expect(manager.getSessionRuntime(own.runtimeId)).toMatchObject({
    activity: null,
    owesAnswer: false,
  })
  expect(await outcome('own', 'stop')).toBe('dispatch-failed')
  expect(await outcome('own', 'stop')).toBe('dispatch-failed')
  writeSession(process.env.HOME!, folder, `2026_${own.sessionId}`, undefined, content)
  expect(await outcome('own', 'stop')).toBe('session-closed')
  manager.setActiveRuntime(workspaceId, own.runtimeId)
  expect(await outcome('own', 'stop')).toBe('vell-not-running')
})

const receivers = (message: string) =>
  readLog(logFile()).flatMap((entry) => (entry.command?.message === message ? [entry.pid] : []))

test('a run whose session was never written goes to the shown agent, and stays with it', async () => {
  const folder = manager.getWorkspace(workspaceId)!.path
  writeRun(runs, 'lost', { status: 'paused', sessionId: 'never-written' })
  writeRun(localRunFolder(folder), 'brought', { status: 'paused', sessionId: 'never-written' })
  expect(await outcome('lost', 'resume')).toBe('no-vell')

  const refused = [{ reply: { success: false } }]
  await openTab()
  const first = await openTab({ on: { prompt: [refused, [{ reply: {} }], [{ reply: {} }]] } })
  expect(await outcome('lost', 'resume')).toBe('dispatch-failed')
  expect(await outcome('lost', 'resume')).toBe('ok')
  const second = await openTab()
  expect(await outcome('lost', 'stop')).toBe('ok')
  expect(receivers('/workflows resume lost')).toEqual([first.pid, first.pid])
  expect(receivers('/workflows stop lost')).toEqual([first.pid])

  // The script of a run that a repository has brought is nothing that the user has started.
  expect(await outcome('brought', 'resume')).toBe('workspace-untrusted')
  await workspaceTrustStore.trust(folder)
  await outcome('brought', 'resume')
  expect(receivers('/workflows resume brought')).toEqual([second.pid])
})

test('a run stays with its process when the tab moves to another session, whoever opens the former', async () => {
  const tour = async (isWanted: (run: WorkflowRun) => boolean) => {
    const find = async () => (await request('workflow:list')).find(isWanted)
    await eventually(async () => expect((await find())?.status).toBe('paused'))
    return (await find())!.runId
  }
  const say = (runtimeId: string, message: string) =>
    manager.getSessionManager(runtimeId)!.sendCommand({ type: 'prompt', message })

  const first = await openTab()
  const { runtimeId, pid, sessionId, sessionPath } = first
  await manager.promptSessionRuntime(runtimeId, 'list')
  await eventually(() => expect(manager.getSessionRuntime(runtimeId)?.activity).toBe('completed'))
  await say(runtimeId, '/workflows run tour')
  const begun = await tour((run) => run.sessionId === sessionId)
  await manager.getSessionManager(runtimeId)!.sendCommand({ type: 'fork' })
  expect((await manager.refreshSessionRuntime(runtimeId))?.sessionId).not.toBe(sessionId)

  const opened = manager.activateSession(workspaceId, sessionPath!)
  const second = await manager.startSessionRuntime(opened.runtimeId, {
    model: 'swift',
    env: scriptEnv({}, logFile()),
  })
  expect(second.sessionId).toBe(sessionId)
  await say(second.runtimeId, 'list')
  await sleep(500)
  expect(manager.hasBackgroundWork(runtimeId)).toBe(true)
  expect(manager.hasBackgroundWork(second.runtimeId)).toBe(false)

  await say(second.runtimeId, '/workflows run tour')
  const later = await tour((run) => run.sessionId === sessionId && run.runId !== begun)
  for (const [run, owner] of [
    [begun, pid],
    [later, second.pid],
  ] as const) {
    expect(await outcome(run, 'stop')).toBe('ok')
    expect(receivers(`/workflows stop ${run}`)).toEqual([owner])
  }
})

test("what Qorvell reports of a stop does not settle the user's own prompt", async () => {
  setVellExecutableOverride(await qorAgent(sandbox.path('bin')), 'qor')
  onTestFinished(async () => setVellExecutableOverride(await vellAgent(), 'vell'))
  const file = sandbox.path('go-on')
  const turn = [{ reply: {} }, { wait: { file } }, { ordinary: true as const }]
  const control = [{ reply: {} }, { send: { type: 'prompt_result', status: 'completed' } }]
  const { runtimeId, sessionId, engine } = await openTab({ on: { prompt: [turn, control] } })
  const activity = () => manager.getSessionRuntime(runtimeId)?.activity
  writeRun(runs, 'beside', { status: 'running', sessionId })
  await manager.promptSessionRuntime(runtimeId, 'list')

  expect(await outcome('beside', 'stop')).toBe('ok')
  // By this reply the result has been heard.
  await manager.refreshSessionRuntime(runtimeId)
  expect([engine, activity()]).toEqual(['qor', null])
  writeFileSync(file, '')
  await eventually(() => expect(activity()).toBe('completed'))
})

test('the setting joins the others, and a damaged file is kept', async () => {
  const path = workflowSettingsPath()
  const folder = dirname(path)
  mkdirSync(folder, { recursive: true })
  writeFileSync(path, '{"persistAgentSessions":true,"other":1}')
  await request('workflow:set-persistence', false)
  expect(readFileSync(path, 'utf8')).toBe('{\n  "persistAgentSessions": false,\n  "other": 1\n}\n')

  writeFileSync(path, '{broken')
  await request('workflow:set-persistence', false)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual({ persistAgentSessions: false })
  const aside = readdirSync(folder).filter((name) => name.includes('damaged'))
  expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(['{broken'])
})

test('a run that the model starts spares its session; one that an earlier agent left does not', async () => {
  const [stale, busy] = [await openTab(), await openTab()]
  writeRun(runs, 'stale', {
    status: 'running',
    sessionId: stale.sessionId,
    updatedAt: '2020-01-01',
  })
  const updatedAt = new Date().toISOString()
  writeRun(runs, 'fresh', { status: 'running', sessionId: busy.sessionId, updatedAt })
  for (const { runtimeId } of [stale, busy]) {
    await manager.promptSessionRuntime(runtimeId, 'list')
    await eventually(() => expect(manager.getSessionRuntime(runtimeId)?.activity).toBe('completed'))
  }
  await eventually(() => expect(manager.hasBackgroundWork(busy.runtimeId)).toBe(true))
  expect(manager.hasBackgroundWork(stale.runtimeId)).toBe(false)
})

test('until its run has ended a session outlasts the tidying, the budget and a new permission mode', async () => {
  const { runtimeId, pid, sessionId, sessionPath } = await openTab()
  mkdirSync(dirname(sessionPath!), { recursive: true })
  writeFileSync(sessionPath!, `${JSON.stringify({ type: 'session', id: sessionId })}\n`)
  await manager.getSessionManager(runtimeId)!.sendCommand({
    type: 'prompt',
    message: '/workflows run tour',
  })
  manager.createNewSessionRuntime(workspaceId)
  expect(await manager.pruneEmptySessionRuntimes()).toEqual([])
  const tour = async () =>
    (await request('workflow:list')).find((run) => run.sessionId === sessionId)!
  await eventually(async () => expect((await tour()).status).toBe('paused'))

  for (let others = 0; others < 6; others++) await openTab()
  followPermissionMode(manager)('plan-readonly')
  const last = manager.getSessionRuntimes().at(-1)!.runtimeId
  await eventually(() => expect(manager.permissionModeOf(last)).toBe('plan-readonly'))
  expect(manager.getSessionRuntime(runtimeId)).toMatchObject({ status: 'running', pid })

  expect(await outcome((await tour()).runId, 'resume')).toBe('ok')
  await eventually(() => expect(manager.getSessionRuntime(runtimeId)?.pid).not.toBe(pid))
  expect((await tour()).status).toBe('completed')
})
