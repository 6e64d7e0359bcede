import { describe, expect, test } from 'vitest'
import type { Workspace } from '../../../shared/types/workspace'
import { eventually } from '../../../test/eventually'
import { composerWorkspaceId } from '../prompts/composer'
import type { AppStore } from '../store'
import { held, openStore, runtime, sessionFile, WORKSPACE } from '../testing'
import { isChatVisible } from '../views/workflows'
import { moveProjectTab, projectTabs } from './project-tabs'

const OTHER: Workspace = { ...WORKSPACE, id: 'w2', path: '/other', createdAt: 2 }

describe('activating a workspace', () => {
  test('with an agent at work joins its turn', async () => {
    const { get, set, contents } = await openStore({ 'workspace:set-active': () => OTHER })
    set({ workspaces: [WORKSPACE, OTHER] })
    get().handleSessionRuntime(runtime('b', { workspaceId: 'w2', activity: 'working' }))
    // A late answer may have brought the left session back.
    set({ activeSessionRuntimeId: 'a' })
    expect(await get().activateWorkspace('w2')).toBe(true)
    expect(get()).toMatchObject({
      activeWorkspace: OTHER,
      vellStatus: 'running',
      isStreaming: true,
    })
    await eventually(() => expect(contents()).toEqual(['assistant: history of a']))
    expect(get()).toMatchObject({ activeSessionRuntimeId: 'b', sessionLoading: false })
  })

  test('without one opens its last session and starts no agent', async () => {
    const { get, bridge } = await openStore({
      'workspace:set-active': () => OTHER,
      'session:resume-target': () => sessionFile('b'),
    })
    await get().activateWorkspace('w2')
    expect(get()).toMatchObject({ vellStatus: 'stopped', messages: [] })
    await eventually(() => expect(get().activeSessionRuntimeId).toBe('b'))
    expect(bridge.callsTo('vell:start')).toEqual([])
  })

  test('drops the click on a session of the one that is left', async () => {
    const { get, set, bridge } = await openStore({
      'workspace:set-active': () => OTHER,
      'session:resume-target': () => null,
    })
    set({ workspaces: [WORKSPACE, OTHER] })
    const activated = get().activateWorkspace('w2')
    const switched = get().switchSession(sessionFile('b'))
    await Promise.all([activated, switched])
    await eventually(() => expect(get().sessionLoading).toBe(false))
    expect(bridge.callsTo('session:switch')).toEqual([])
  })

  test('there, back and there again is for the last one throughout', async () => {
    const answers: (() => void)[] = []
    const { get, set, settle } = await openStore({
      'workspace:set-active': async (id) => {
        await new Promise<void>((resolve) => answers.push(resolve))
        return id === 'w2' ? OTHER : WORKSPACE
      },
      'session:resume-target': () => null,
    })
    set({ workspaces: [WORKSPACE, OTHER] })
    const ways: Promise<boolean>[] = []
    for (const id of ['w2', 'w1', 'w2']) {
      ways.push(get().activateWorkspace(id))
      await settle()
    }
    for (const [index, way] of ways.entries()) {
      expect(composerWorkspaceId(get())).toBe('w2')
      answers[index]!()
      await way
    }
    expect(get()).toMatchObject({ activeWorkspace: OTHER, awaitedWorkspaceId: null })
  })

  test('a session of a folder that is open by a link is shown there', async () => {
    const { get, set, bridge } = await openStore({
      'workspace:create': () => OTHER,
      'workspace:set-active': () => OTHER,
    })
    set({ workspaces: [WORKSPACE, OTHER] })
    const session = { path: sessionFile('b'), projectPath: '/behind', projectName: 'behind' }
    expect(await get().openSessionItem(session)).toBe(true)
    expect(bridge.callsTo('session:switch')).toEqual([[sessionFile('b'), OTHER.path]])
  })

  test.each<[string, (state: AppStore) => Promise<unknown>, string]>([
    [
      'a session of it',
      ({ openSessionItem }) => openSessionItem({ path: sessionFile('b'), projectPath: '/project' }),
      'b',
    ],
    ['its folder', ({ openFolderAsWorkspace }) => openFolderAsWorkspace('/project'), 'a'],
  ])('stays where %s is opened meanwhile', async (_what, open, shown) => {
    const [leave, release] = held(OTHER)
    const { get, set, bridge } = await openStore({
      'workspace:set-active': (id) => (id === 'w2' ? leave() : WORKSPACE),
      'session:resume-target': () => sessionFile('a'),
      'system:path-kind': () => ({ exists: true, isDirectory: true }),
    })
    set({ workspaces: [WORKSPACE, OTHER] })
    const left = get().activateWorkspace('w2')
    await eventually(() => expect(composerWorkspaceId(get())).toBe('w2'))
    const opened = open(get())
    release()
    await Promise.all([left, opened])
    expect(bridge.callsTo('workspace:set-active')).toEqual([['w2'], ['w1']])
    expect(get().activeWorkspace).toBe(WORKSPACE)
    await eventually(() => expect(get().activeSessionRuntimeId).toBe(shown))
  })

  test('gives back what was written for it when it cannot be shown', async () => {
    let fail = (_: Error) => {}
    const { get, set, contents } = await openStore({
      'workspace:set-active': () =>
        new Promise((_, reject) => {
          fail = reject
        }),
    })
    set({ workspaces: [WORKSPACE, OTHER] })
    const activated = get().activateWorkspace('w2')
    await eventually(() => expect(composerWorkspaceId(get())).toBe('w2'))
    get().queuePrompt('w2', 'for w2', [])
    fail(new Error("Error invoking remote method 'workspace:set-active': Error: gone"))
    expect(await activated).toBe(false)
    expect(contents()).toContain('system: Switch workspace error: gone')
    expect(get().sendQueues).toEqual({})
    expect(get().takeReturnedDraft('w2')?.text).toBe('for w2')
  })

  test('is up to the user while edits are unsaved', async () => {
    const { get, bridge } = await openStore()
    get().setEditorDirty(true)
    const activated = get().activateWorkspace('w2')
    get().resolveConfirm(false)
    expect(await activated).toBe(false)
    expect(bridge.callsTo('workspace:set-active')).toEqual([])
    expect(get().activeWorkspace).toBe(WORKSPACE)
  })
})

const LISTED = { path: sessionFile('b'), projectPath: OTHER.path, projectName: 'other' }
const clickNotification = async (sessionPath?: string) => {
  const { activateWorkspaceIntent } = await import('../subscriptions')
  await activateWorkspaceIntent({ workspaceId: 'w2', sessionPath })
}

test.each<[string, (state: AppStore) => Promise<unknown>]>([
  ['project', ({ activateWorkspace }) => activateWorkspace('w2')],
  ['folder', ({ openFolderAsWorkspace }) => openFolderAsWorkspace(OTHER.path)],
  ['session', ({ openSessionItem }) => openSessionItem(LISTED)],
  ['notification', () => clickNotification()],
  ['notification of a session', () => clickNotification(LISTED.path)],
])(
  'a %s comes in front of all workflows, but not of what is opened on the way',
  async (_, open) => {
    const [arrive, release] = held(OTHER)
    const { get, set, settle } = await openStore({
      'workspace:set-active': arrive,
      'session:resume-target': () => null,
      'system:path-kind': () => ({ exists: true, isDirectory: true }),
    })
    set({ workspaces: [WORKSPACE, OTHER] })
    get().setWorkflowPanelOpen(true)
    const opened = open(get())
    await eventually(() => expect(isChatVisible(get())).toBe(true))
    get().setWorkflowPanelOpen(true)
    await settle()
    release()
    await opened
    expect(get()).toMatchObject({ activeWorkspace: OTHER, workflowPanelOpen: true })
  },
)

test('a removed workspace leaves no draft, queue or agent, and the next one is shown', async () => {
  const { get, set, bridge } = await openStore({
    'workspace:remove': () => ({ preservedWorktreePaths: ['/kept'] }),
    'session:resume-target': () => sessionFile('b'),
  })
  set({ workspaces: [WORKSPACE, OTHER] })
  get().handleSessionRuntime(runtime('a'))
  get().saveComposerDraft('w1', { text: 'draft', attachments: [] })
  get().queuePrompt('w1', 'queued', [])
  bridge.answers['workspace:list'] = () => [OTHER]
  bridge.answers['workspace:get-active'] = () => OTHER
  const removed = get().removeWorkspace('w1')
  expect(get().confirmRequest).toMatchObject({ title: 'Remove workspace', danger: true })
  get().resolveConfirm(true)
  await removed
  expect(get()).toMatchObject({
    activeWorkspace: OTHER,
    composerDrafts: {},
    sendQueues: {},
    activeSessionRuntimeId: 'b',
  })
  expect(get().sessionRuntimes).not.toHaveProperty('a')
  await eventually(() => expect(get().messages).toHaveLength(2))
  expect(get().messages.at(-1)?.content).toContain('/kept')
})

test('a workspace that takes long to go leaves alone where the user went meanwhile', async () => {
  const [late, finish] = held({})
  const { get, set, bridge, contents } = await openStore({
    'workspace:remove': late,
    'workspace:set-active': () => OTHER,
    'session:resume-target': () => null,
  })
  set({ workspaces: [WORKSPACE, OTHER] })
  const removed = get().removeWorkspace('w1')
  get().resolveConfirm(true)
  await eventually(() => expect(bridge.callsTo('workspace:remove')).toHaveLength(1))
  await get().activateWorkspace('w2')
  get().addMessage({ id: '1', role: 'user', content: 'here', timestamp: 1 })
  bridge.answers['workspace:list'] = () => [OTHER]
  bridge.answers['workspace:get-active'] = () => OTHER
  finish()
  await removed
  expect(contents()).toEqual(['user: here'])
})

test('edits begun while a tab is made are not dropped for it', async () => {
  const { get } = await openStore({
    'workspace:create-tab': () => {
      get().setEditorDirty(true)
      return OTHER
    },
  })
  const made = get().createWorktreeTab()
  await eventually(() => expect(get().confirmRequest?.title).toBe('Unsaved changes'))
  get().resolveConfirm(false)
  await made
  expect(get()).toMatchObject({ activeWorkspace: WORKSPACE, editorDirty: true })
})

test('a workspace that brings allow rules is asked about once', async () => {
  const saved: string[][] = []
  const { get, bridge } = await openStore({
    'permission-rules:workspace-status': () => ({
      hasWorkspaceRules: true,
      workspacePath: '/project',
      acknowledged: saved.length > 0,
      trusted: false,
      hasAllowRules: true,
    }),
    'permission-rules:set-workspace-trust': () => ({}) as never,
    'settings:get-all': () => ({ permissionRulesAckWorkspaces: [] }) as never,
    'settings:save': (patch) => {
      saved.push(patch.permissionRulesAckWorkspaces!)
      return patch as never
    },
  })
  const asked = get().maybeWarnWorkspacePermissionRules()
  await eventually(() => expect(get().confirmRequest?.title).toBe('Trust this workspace?'))
  get().resolveConfirm(false)
  await asked
  await get().maybeWarnWorkspacePermissionRules()
  expect(saved).toEqual([['/project']])
  expect(bridge.callsTo('permission-rules:set-workspace-trust')).toEqual([])
})

test('trust goes to the folder asked about, also when another one is shown by then', async () => {
  const { get, set, bridge } = await openStore({
    'permission-rules:workspace-status': () => ({
      hasWorkspaceRules: true,
      workspacePath: '/project',
      acknowledged: false,
      trusted: false,
      hasAllowRules: true,
    }),
    'permission-rules:set-workspace-trust': () => ({}) as never,
    'settings:get-all': () => ({ permissionRulesAckWorkspaces: ['/project'] }) as never,
  })
  const asked = get().maybeWarnWorkspacePermissionRules()
  await eventually(() => expect(get().confirmRequest).not.toBeNull())
  set({ activeWorkspace: OTHER })
  get().resolveConfirm(true)
  await asked
  expect(bridge.callsTo('permission-rules:set-workspace-trust')).toEqual([[true, '/project']])
})

test.each([
  ['', `${OTHER.path}/`, 0],
  // Only the main process follows it.
  [', which it is a link to,', '/link', 1],
])('a project moved to the folder of another one%s leads to that', async (_, path, changes) => {
  const { get, set, bridge } = await openStore({
    'workspace:set-active': () => OTHER,
    'workspace:change-path': () => OTHER,
  })
  set({ workspaces: [WORKSPACE, OTHER] })
  void get().changeWorkspaceFolder(WORKSPACE.id, path)
  await eventually(() => expect(bridge.callsTo('workspace:set-active')).toEqual([[OTHER.id]]))
  expect(bridge.callsTo('workspace:change-path')).toHaveLength(changes)
})

test('a double click makes one tab', async () => {
  const { get, bridge } = await openStore({ 'workspace:create-tab': () => OTHER })
  await Promise.all([get().createWorktreeTab(), get().createWorktreeTab()])
  expect(bridge.callsTo('workspace:create-tab')).toHaveLength(1)
  await get().createWorktreeTab()
  expect(bridge.callsTo('workspace:create-tab')).toHaveLength(2)
})

test('project tabs stand in the order the user gave them, then by age', () => {
  const tab = (id: string, createdAt: number) => ({ ...WORKSPACE, id, createdAt })
  const tabs = projectTabs(
    [tab('new', 9), tab('old', 1), tab('b', 5), tab('a', 5)],
    ['a', 'gone', 'b'],
  )
  expect(tabs.map(({ id }) => id)).toEqual(['a', 'b', 'old', 'new'])
})

test.each([
  ['a', 'c', 'before', 'bac'],
  ['a', 'c', 'after', 'bca'],
  ['c', 'a', 'before', 'cab'],
  ['a', 'a', 'after', 'abc'],
  ['a', 'x', 'after', 'abc'],
] as const)('dragging %s to %s (%s) gives %s', (source, target, placement, expected) => {
  expect(moveProjectTab(['a', 'b', 'c'], source, target, placement).join('')).toBe(expected)
})

test('a project that moves slowly leaves alone where the user went meanwhile', async () => {
  const [late, finish] = held(null)
  const { get, set, bridge, settle } = await openStore({
    'workspace:change-path': late,
    'workspace:set-active': () => OTHER,
    'session:resume-target': () => null,
  })
  set({ workspaces: [WORKSPACE, OTHER] })
  const changed = get().changeWorkspaceFolder('w1', '/moved')
  await settle()
  await get().activateWorkspace('w2')
  bridge.answers['workspace:list'] = () => [WORKSPACE, OTHER]
  bridge.answers['workspace:get-active'] = () => OTHER
  const previewTarget = { kind: 'code', name: 'a', path: '/other/a', relativePath: 'a' } as const
  set({ previewTarget, vellStatus: 'running' })
  finish()
  await changed
  expect(get().previewTarget).toBe(previewTarget)
  expect(bridge.callsTo('vell:restart')).toEqual([])
})
