/*
 * Checks with scripted agents that one whose own turn is over isn't stopped by the limit on live
 * agents while its subagent runs, and that it can be stopped once the subagent has ended. The
 * subagent waits for a file, so the test decides when that happens.
 */
import { expect, onTestFinished, test } from 'vitest'
import { scriptEnv } from '../../dev/agent/testing'
import { eventually } from '../../test/eventually'
import { gitSandbox } from '../../test/git'
import { closeWorkspaces, openWorkspaces } from '../workspaces/testing'
import { keepAgentsWithSubagents } from './running-subagents'

const sandbox = gitSandbox()

test('the limit on live agents spares one whose subagents work in the background, until they end', async () => {
  const manager = await openWorkspaces(sandbox.path('data'))
  onTestFinished(() => closeWorkspaces(manager))
  Object.assign(process.env, scriptEnv({ subagents: [{ wait: { file: sandbox.path('go-on') } }] }))
  keepAgentsWithSubagents(manager)
  const { id } = await manager.createWorkspace('project', sandbox.repo('project'))
  const openTab = async () => {
    const { runtimeId } = manager.createNewSessionRuntime(id)
    await manager.startSessionRuntime(runtimeId, { model: 'swift' })
    return runtimeId
  }
  const statusOf = (tab: string) => manager.getSessionRuntime(tab)?.status

  const parent = await openTab()
  await manager.promptSessionRuntime(parent, 'delegate tidying in background')
  // The parent's own turn must be over, or that turn might be what spares it.
  await eventually(() => expect(manager.getSessionRuntime(parent)?.activity).toBe('completed'))
  const idle = await openTab()
  for (let more = 0; more < 5; more++) await openTab()
  // Idle was opened after the parent and is stopped all the same, so age doesn't explain which one
  // stays.
  expect([statusOf(parent), statusOf(idle)]).toEqual(['running', 'stopped'])

  // The file that the scripted subagent waits for; writing it lets the run end.
  sandbox.write(sandbox.path(), { 'go-on': '' })
  await eventually(() => expect(manager.hasBackgroundWork(parent)).toBe(false))
  await openTab()
  expect(statusOf(parent)).toBe('stopped')
})
