import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type AgentScript, scriptEnv } from '../../../dev/agent/testing'
import { eventually } from '../../../test/eventually'
import { gitSandbox } from '../../../test/git'
import { RETRY_PATIENCE_MS } from '../../agent/rpc/owed-answers'
import { closeWorkspaces, openWorkspaces } from '../testing'
import type { WorkspaceManager } from '../workspace-manager'
import { wireWorkspaceActivity } from './activity-handlers'
import { WorkspaceNotifier } from './notifications'

const sandbox = gitSandbox()
let manager: WorkspaceManager

beforeAll(async () => {
  manager = await openWorkspaces(sandbox.path('data'))
})
afterAll(() => closeWorkspaces(manager))

test('only the last of several attempts is told, and only once', async () => {
  const notify = vi.spyOn(WorkspaceNotifier.prototype, 'notify').mockResolvedValue()
  wireWorkspaceActivity(
    { workspaceManager: manager, broadcast: () => {} },
    { getWindow: () => null, showWindow: () => {} },
    '',
  )
  const failing = { run: [{ fail: 'overloaded' }] }
  const retry = { send: { type: 'auto_retry_start' } }
  const end = (success: boolean) => ({ send: { type: 'auto_retry_end', success } })
  const script: AgentScript = {
    on: {
      prompt: [
        [failing, retry, failing, retry, { run: [{ say: 'Done.' }] }, end(true)],
        [failing, retry, failing, end(false)],
        [failing, retry, { wait: 50 }, end(false)],
      ],
    },
  }
  const { id } = await manager.createWorkspace('retried', sandbox.repo('retried'))
  const { runtimeId } = manager.createNewSessionRuntime(id)
  await manager.startSessionRuntime(runtimeId, { env: scriptEnv(script) })
  const told: unknown[] = []
  for (const _prompt of script.on!.prompt!) {
    await manager.promptSessionRuntime(runtimeId, 'go')
    await eventually(() => expect(notify).toHaveBeenCalled())
    await sleep(RETRY_PATIENCE_MS + 100)
    told.push(notify.mock.calls.map(([{ kind }]) => kind))
    notify.mockClear()
  }
  expect(told).toEqual([['completed'], ['failed'], ['failed']])
})
