import { afterAll, beforeAll, expect, test } from 'vitest'
import { readLog, scriptEnv } from '../../../dev/agent/testing'
import type { PermissionMode } from '../../../shared/types/permissions'
import type { Workspace } from '../../../shared/types/workspace'
import { eventually } from '../../../test/eventually'
import { gitSandbox } from '../../../test/git'
import { gone } from '../../../test/processes'
import { loadAppSettings, saveAppSettings } from '../../settings/app-settings'
import { openWorkspaces } from '../testing'
import type { WorkspaceManager } from '../workspace-manager'
import { followPermissionMode } from './permission-mode'
import { applyPermissionModeToStartOptions } from './start-options'

const sandbox = gitSandbox()
const logFile = () => sandbox.path('agent.log')
const starts = () => readLog(logFile()).filter(({ event }) => event === 'start')
let manager: WorkspaceManager
let choose: (mode: PermissionMode) => void

beforeAll(async () => {
  manager = await openWorkspaces(sandbox.path('data'))
  choose = followPermissionMode(manager)
  const wait = { wait: { file: sandbox.path('go-on') } }
  const script = { on: { prompt: [{ run: [wait, { say: 'Done.' }] }] } }
  Object.assign(process.env, scriptEnv(script, logFile()))
})
afterAll(async () => {
  manager.stopAll()
  for (const { pid } of starts()) await gone(pid)
})

async function startTab({ id, path }: Workspace) {
  const { runtimeId } = manager.createNewSessionRuntime(id)
  const options = await applyPermissionModeToStartOptions({ cwd: path }, await loadAppSettings())
  return { runtimeId, started: manager.startSessionRuntime(runtimeId, options) }
}

const expectMode = (tab: string, mode: PermissionMode) =>
  eventually(() => {
    expect(manager.permissionModeOf(tab)).toBe(mode)
    expect(manager.getSessionRuntime(tab)?.status).toBe('running')
  })

test('an idle agent restarts for a new mode at once, others once they have started, or ended their turn or background work', async () => {
  const project = await manager.createWorkspace('project', sandbox.repo('project'))
  const openTab = async () => {
    const { runtimeId, started } = await startTab(project)
    await started
    return runtimeId
  }
  const [idle, working, kept] = [await openTab(), await openTab(), await openTab()]
  let hasBackgroundWork = true
  manager.keepRuntimes((tab) => tab === kept && hasBackgroundWork)
  manager.keepRuntimes((tab) => tab === idle, { survivesRestart: true })
  await manager.promptSessionRuntime(working, 'go')
  await eventually(() => expect(manager.getSessionRuntime(working)?.activity).toBe('working'))
  const ready = sandbox.path('ready')
  Object.assign(process.env, scriptEnv({ start: [{ wait: { file: ready } }] }, logFile()))
  const starting = await startTab(project)
  await eventually(() => expect(starts()).toHaveLength(4))

  await saveAppSettings({ permissionMode: 'plan-readonly', defaultModel: 'swift' })
  choose('plan-readonly')
  sandbox.write(sandbox.path(), { ready: '' })
  await starting.started
  await expectMode(idle, 'plan-readonly')
  await expectMode(starting.runtimeId, 'plan-readonly')
  await expectMode(working, 'ask-edits')
  expect(starts()).toHaveLength(6)

  sandbox.write(sandbox.path(), { 'go-on': '' })
  await expectMode(working, 'plan-readonly')
  expect(manager.getSessionRuntime(working)?.activity).toBe('completed')
  expect(starts()).toHaveLength(7)

  await expectMode(kept, 'ask-edits')
  hasBackgroundWork = false
  await expectMode(kept, 'plan-readonly')
  expect(starts()).toHaveLength(8)
  // A new default is for new sessions.
  expect(starts().at(-1)?.args).toContain('steady')
})

test('an agent that tries a failed answer again gets its new mode only afterwards', async () => {
  const project = await manager.createWorkspace('retried', sandbox.repo('retried'))
  const chosen = sandbox.path('chosen')
  const retry = (event: string) => ({ send: { type: `auto_retry_${event}`, success: true } })
  const attempts = [
    { run: [{ wait: { file: chosen } }, { fail: 'overloaded' }] },
    { wait: 50 },
    retry('start'),
    { wait: 700 },
    { run: [{ say: 'Done.' }] },
    retry('end'),
  ]
  Object.assign(process.env, scriptEnv({ on: { prompt: [attempts] } }, logFile()))
  const { runtimeId, started } = await startTab(project)
  await started
  await manager.promptSessionRuntime(runtimeId, 'go')
  choose('ask-commands')
  sandbox.write(sandbox.path(), { chosen: '' })
  await expectMode(runtimeId, 'ask-commands')
  expect(manager.getSessionRuntime(runtimeId)?.activity).toBe('completed')
})
