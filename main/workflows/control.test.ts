import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest'
import {
  type AgentScript,
  qorAgent,
  readCommands,
  scriptEnv,
  vellAgent,
} from '../../dev/agent/testing'
import type { WorkflowAction } from '../../shared/types/workflows'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { request } from '../../test/requests'
import { globalRunFolder, writeRun } from '../../test/workflow-runs'
import { setVellExecutableOverride } from '../agent/find/cli'
import { followPermissionMode } from '../workspaces/runtimes/permission-mode'
import { closeWorkspaces, openWorkspaces } from '../workspaces/testing'
import type { WorkspaceManager } from '../workspaces/workspace-manager'
import { workflowSettingsPath } from './projects/folders'
import { spareWorkflowSessions } from './spare-sessions'
import { registerWorkflowHandlers } from './workflow-handlers'

const sandbox = gitSandbox()
const logFile = () => sandbox.path('agent.log')
let manager: WorkspaceManager
let workspaceId: string
let runs: string

beforeAll(async () => {
  manager = await openWorkspaces(sandbox.path('data'))
  registerWorkflowHandlers({ workspaceManager: manager })
  spareWorkflowSessions(manager)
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
  writeRun(runs, 'orphan', { status: 'running', sessionId: 'closed' })

  expect(await outcome('own', 'stop', 'ws-unknown')).toBe('no-vell')
  expect(await outcome('orphan', 'stop')).toBe('no-vell')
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
  expect(await outcome('own', 'stop')).toBe('vell-not-running')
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
