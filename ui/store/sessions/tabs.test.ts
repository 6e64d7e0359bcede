import { expect, test } from 'vitest'
import { eventually } from '../../../test/eventually'
import { openStore, reply, runtime, sessionFile, WORKSPACE } from '../testing'

test('closing a working tab shows the session that takes its place', async () => {
  let front = 'a'
  const { get, set, contents } = await openStore({
    'session:get-state': () => reply({ sessionFile: sessionFile(front), sessionId: front }),
    'session:close-runtime': async () => {
      front = 'b'
      get().handleSessionRuntime(runtime('a', { active: false, closed: true }))
      get().handleSessionRuntime(runtime('b'))
      await eventually(() => expect(get().sessionState?.sessionFile).toBe(sessionFile('b')))
      await eventually(() => expect(get().sessionLoading).toBe(false))
      return {
        runtimeId: 'a',
        workspaceId: 'w1',
        sessionPath: sessionFile('a'),
        replacementSessionPath: sessionFile('b'),
        empty: false,
        appCreated: true,
        deleted: false,
      }
    },
  })
  get().handleSessionRuntime(runtime('a'))
  set({ isStreaming: true })
  get().addMessage({ id: '1', role: 'user', content: 'never ends', timestamp: 1 })
  await get().closeSessionTab('a')
  await eventually(() => expect(contents()).toEqual(['assistant: history of b']))
  expect(get().isStreaming).toBe(false)
})

const TEAM = {
  runtimeId: 'a',
  members: [{ name: 'Ada', status: 'running' }],
  chain: { tasks: [{ owner: 'Ada', status: 'in_progress' }] },
}

test.each([
  ['team', { teams: { a: TEAM }, background: '' }],
  ['workflow', { teams: {}, background: 'a' }],
])('a tab whose %s is at work ends only when the user agrees', async (_, { teams, background }) => {
  const { get, bridge } = await openStore({
    'session:has-background-work': (id) => id === background,
    'workspace:change-path': () => null,
  })
  get().handleSessionRuntime(runtime('a', { activity: 'completed' }))
  get().setActiveTeams(teams as never)
  for (const end of [
    () => get().closeSessionTab('a'),
    () => get().changeWorkspaceFolder(WORKSPACE.id, '/moved'),
  ]) {
    const ending = end()
    await eventually(() => expect(get().confirmRequest).toMatchObject({ danger: true }))
    get().resolveConfirm(false)
    await ending
  }
  expect(bridge.callsTo('session:close-runtime')).toEqual([])
  expect(bridge.callsTo('workspace:change-path')).toEqual([])
})
