import { afterAll, beforeAll, expect, test } from 'vitest'
import { readLog, scriptEnv } from '../../../dev/agent/testing'
import type { PermissionMode } from '../../../shared/types/permissions'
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

beforeAll(async () => {
  manager = await openWorkspaces(sandbox.path('data'))
  const wait = { wait: { file: sandbox.path('go-on') } }
  const script = { on: { prompt: [{ run: [wait, { say: 'Done.' }] }] } }
  Object.assign(process.env, scriptEnv(script, logFile()))
})
afterAll(async () => {
  manager.stopAll()
  for (const { pid } of starts()) await gone(pid)
})

test('an idle agent restarts for a new mode at once, others once they have started, or ended their turn or background work', async () => {
  const folder = sandbox.repo('project')
  const { id } = await manager.createWorkspace('project', folder)
  const choose = followPermissionMode(manager)
  const startTab = async () => {
    const { runtimeId } = manager.createNewSessionRuntime(id)
    const options = await applyPermissionModeToStartOptions(
      { cwd: folder },
      await loadAppSettings(),
    )
    return { runtimeId, started: manager.startSessionRuntime(runtimeId, options) }
  }
  const openTab = async () => {
    const { runtimeId, started } = await startTab()
    await started
    return runtimeId
  }
  const [idle, working, kept] = [await openTab(), await openTab(), await openTab()]
  let hasBackgroundWork = true
  manager.keepRuntimes((tab) => tab === kept && hasBackgroundWork)
  manager.keepRuntimes((tab) => tab === idle, { survivesRestart: true })
  const expectMode = (tab: string, mode: PermissionMode) =>
    eventually(() => {
      expect(manager.permissionModeOf(tab)).toBe(mode)
      expect(manager.getSessionRuntime(tab)?.status).toBe('running')
    })
  await manager.promptSessionRuntime(working, 'go')
  await eventually(() => expect(manager.getSessionRuntime(working)?.activity).toBe('working'))
  const ready = sandbox.path('ready')
  Object.assign(process.env, scriptEnv({ start: [{ wait: { file: ready } }] }, logFile()))
  const starting = await startTab()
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
