import { expect, test } from 'vitest'
import { eventually } from '../../test/eventually'
import type { Answers } from '../../test/fake-bridge'
import { openStore, RUNNING, runtime, sessionFile, WORKSPACE } from './testing'

async function openPage(answers: Answers = {}) {
  const page = await openStore({
    'workspace:take-pending-activation': () => null,
    'permission-rules:workspace-status': () => ({ hasWorkspaceRules: false }) as never,
    'session:list-runtimes': () => [],
    'vell:status': () => ({ ...RUNNING, status: 'stopped' }),
    'vell:start': () => RUNNING,
    ...answers,
  })
  page.set({ vellStatus: 'stopped', sessionState: null, activeSessionRuntimeId: null })
  return page
}

test('the store follows the pushes until it is told to stop', async () => {
  const { bridge, get } = await openPage()
  const { subscribeToPushes } = await import('./subscriptions')
  const end = subscribeToPushes()
  bridge.push('event:vell', { type: 'agent_start' })
  bridge.push('event:session-runtime', runtime('a', { activity: 'working' }))
  bridge.push('event:pending-prompts', { w2: 1 })
  bridge.push('event:ask-user', { requests: [{ id: 'q' } as never] })
  expect(get()).toMatchObject({
    isStreaming: true,
    activeSessionRuntimeId: 'a',
    pendingPromptCounts: { w2: 1 },
    askUserRequests: [{ id: 'q' }],
  })
  end()
  bridge.push('event:pending-prompts', {})
  expect(get().pendingPromptCounts).toEqual({ w2: 1 })
})

test.each([
  ['another workspace', { workspaceId: 'w2', sessionPath: sessionFile('b') }, 'b'],
  ['a workspace that is gone', { workspaceId: 'gone', sessionPath: sessionFile('b') }, null],
])('a clicked notification of %s', async (_what, intent, shown) => {
  const other = { ...WORKSPACE, id: 'w2', path: '/other' }
  const { set, get, settle } = await openPage({ 'workspace:set-active': () => other })
  set({ workspaces: [WORKSPACE, other] })
  const { activateWorkspaceIntent } = await import('./subscriptions')
  await activateWorkspaceIntent(intent)
  await settle()
  expect(get().activeSessionRuntimeId).toBe(shown)
})

test.each([
  [true, sessionFile('b'), WORKSPACE, 'home', 0],
  [true, null, WORKSPACE, 'home', 0],
  [false, sessionFile('b'), WORKSPACE, 'chat', 0],
  [false, null, WORKSPACE, 'chat', 1],
  [false, null, null, 'chat', 0],
])('the page starts (home first: %s, last session: %s)', async (home, last, open, view, starts) => {
  const { get, set, bridge, settle } = await openPage({
    'workspace:get-active': () => open,
    'settings:get-all': () => ({ openToHomeOnLaunch: home }) as never,
    'session:resume-target': () => last,
  })
  set({ activeWorkspace: null })
  const { initialize } = await import('./page-start')
  await initialize()
  await settle()
  expect(get()).toMatchObject({ currentView: view, activeSessionRuntimeId: last && 'b' })
  expect(bridge.callsTo('vell:start')).toHaveLength(starts)
})

test('tabs keep their order when the record of the shown one comes first', async () => {
  const tabs = ['a', 'b', 'c'].map((name) => runtime(name, { active: name === 'b' }))
  const { get, bridge, settle } = await openPage({ 'session:list-runtimes': () => tabs })
  const [{ subscribeToPushes }, { initialize }] = await Promise.all([
    import('./subscriptions'),
    import('./page-start'),
  ])
  subscribeToPushes()
  bridge.push('event:session-runtime', tabs[1]!)
  await initialize()
  await settle()
  expect(Object.keys(get().sessionRuntimes)).toEqual(['a', 'b', 'c'])
})

test('what follows from a change of state', async () => {
  const { get, set, bridge } = await openPage()
  set({ previewTarget: { kind: 'code', name: 'a.ts', path: '/a.ts', relativePath: 'a.ts' } })
  get().setEditorDirty(true)
  get().setEditorDirty(true)
  get().setEditorDirty(false)
  expect(bridge.editorDirty).toEqual([
    [true, 'a.ts'],
    [false, null],
  ])

  set({ currentView: 'notes' })
  get().requestModelSelectorOpen()
  expect(get().modelPickerOpen).toBe(false)

  const reads = bridge.callsTo('models:read').length
  set({ activeSessionRuntimeId: 'x' })
  await eventually(() => expect(bridge.callsTo('models:read')).toHaveLength(reads + 1))
})

test('a dialog is answered once, by the one who shows it', async () => {
  const { get, set, bridge } = await openPage({
    'ui:confirm-response': () => {},
    'ui:input-response': () => {},
  })
  const dialog = (id: string, method: 'confirm' | 'select') =>
    set({ extensionUiRequest: { type: 'extension_ui_request', id, method } })
  dialog('1', 'confirm')
  get().respondExtensionUi('other', { confirmed: true })
  get().respondExtensionUi('1', { confirmed: true })
  get().dismissExtensionUi()
  dialog('2', 'select')
  get().dismissExtensionUi()
  expect(bridge.calls.filter(({ channel }) => channel.startsWith('ui:'))).toEqual([
    { channel: 'ui:confirm-response', args: ['1', true] },
    { channel: 'ui:input-response', args: ['2', ''] },
  ])
})

test('a second question takes the place of the first, which counts as declined', async () => {
  const { get } = await openPage()
  const first = get().requestConfirm({ message: 'one' })
  const second = get().requestConfirm({ message: 'two' })
  get().resolveConfirm(true)
  expect(await Promise.all([first, second])).toEqual([false, true])
  expect(get().confirmRequest).toBeNull()
})
