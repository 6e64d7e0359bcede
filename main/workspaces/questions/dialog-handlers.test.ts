import { afterEach, beforeEach, expect, test } from 'vitest'
import { readLog, scriptEnv } from '../../../dev/agent/testing'
import type { Broadcast } from '../../../shared/bridge/contract'
import { eventually } from '../../../test/eventually'
import { gitSandbox } from '../../../test/git'
import { request } from '../../../test/requests'
import { wireWorkspaceActivity } from '../activity/activity-handlers'
import { closeWorkspaces, openWorkspaces } from '../testing'
import type { WorkspaceManager } from '../workspace-manager'
import { createExtensionUiRouter, wireExtensionUiIpc } from './dialog-handlers'

const sandbox = gitSandbox()
let workspaceManager: WorkspaceManager
let pushes: [string, unknown][]

beforeEach(async () => {
  workspaceManager = await openWorkspaces(sandbox.path('data'))
  pushes = []
  const broadcast: Broadcast = (channel, payload) => pushes.push([channel, payload])
  const windowControls = { getWindow: () => null, showWindow: () => {} }
  const activity = wireWorkspaceActivity({ workspaceManager, broadcast }, windowControls, '')
  const router = createExtensionUiRouter({
    workspaceManager,
    broadcast,
    onPendingCounts: activity.handlePendingCounts,
  })
  wireExtensionUiIpc({ router, workspaceManager, broadcast })
})
afterEach(() => closeWorkspaces(workspaceManager))

test('a dialog in the background marks its workspace and is answered once it is in front', async () => {
  const back = await workspaceManager.createWorkspace('back', sandbox.repo('back'))
  const front = await workspaceManager.createWorkspace('front', sandbox.repo('front'))
  workspaceManager.setActiveWorkspace(front.id)
  const { runtimeId } = workspaceManager.createSessionRuntime(back.id, null)
  workspaceManager.setActiveRuntime(back.id, runtimeId)
  const dialog = { type: 'extension_ui_request', id: 'd', method: 'input', title: 'Name?' }
  const logFile = sandbox.path('agent.log')
  const script = { on: { prompt: [{ run: [{ send: dialog }, { wait: 'forever' as const }] }] } }
  await workspaceManager.startSessionRuntime(runtimeId, { env: scriptEnv(script, logFile) })
  await workspaceManager.promptSessionRuntime(runtimeId, 'go')

  const state = async () => (await request('workspace:activity'))[back.id]?.state
  await eventually(async () => expect(await state()).toBe('needs-approval'))
  expect(await request('ui:pending-get')).toEqual({ [back.id]: 1 })
  expect(workspaceManager.getSessionRuntime(runtimeId)?.activity).toBe('needs-approval')
  expect(pushes).not.toContainEqual(['event:vell', expect.objectContaining(dialog)])

  pushes.length = 0
  workspaceManager.setActiveWorkspace(back.id)
  await request('ui:pending-flush', back.id)
  const shown = pushes.flatMap(([channel, payload]) => (channel === 'event:vell' ? [payload] : []))
  expect(shown).toMatchObject([{ type: 'status_change', status: 'running' }, dialog])

  await expect(request('ui:input-response', 7 as never, 'x')).rejects.toThrow('id must be a string')
  await request('ui:input-response', 'd', 'Ada')
  expect(await state()).toBe('working')
  expect(workspaceManager.getSessionRuntime(runtimeId)?.activity).toBe('working')
  await eventually(() =>
    expect(readLog(logFile).map(({ command }) => command)).toContainEqual({
      type: 'extension_ui_response',
      id: 'd',
      value: 'Ada',
    }),
  )
})
