import { expect, test } from 'vitest'
import { eventually } from '../../../test/eventually'
import { openStore, reply, runtime, sessionFile } from '../testing'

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

test('a tab whose team is at work closes only when the user agrees', async () => {
  const closed: string[] = []
  const { get } = await openStore({
    'session:close-runtime': (id) => {
      closed.push(id)
      return null
    },
  })
  get().handleSessionRuntime(runtime('a'))
  const chain = { tasks: [{ status: 'in_progress' }] }
  get().setActiveTeams({ a: { runtimeId: 'a', members: [], chain } } as never)
  const closing = get().closeSessionTab('a')
  expect(get().confirmRequest).not.toBeNull()
  get().resolveConfirm(false)
  await closing
  expect(closed).toEqual([])
})
