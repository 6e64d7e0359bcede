import { expect, test } from 'vitest'
import { eventually } from '../../../test/eventually'
import { held, openStore, RUNNING, reply, runtime, sessionFile, WORKSPACE } from '../testing'

const START = { type: 'agent_start' }
const END = { type: 'agent_end' }

test('a prompt whose turn ended behind another session goes out on return', async () => {
  const { get, set, bridge, settle } = await openStore()
  set({ isStreaming: true })
  get().queuePrompt('w1', 'next', [])
  await get().switchSession(sessionFile('b'))
  await settle()
  expect(bridge.callsTo('vell:prompt')).toEqual([])
  await get().switchSession(sessionFile('a'))
  await eventually(() => expect(bridge.callsTo('vell:prompt')).toMatchObject([['next', undefined]]))
  expect(get().sendQueues).toEqual({})
})

test('what is written after a click on a session is for that one, though another is on its way', async () => {
  const [late, answer] = held(runtime('b'))
  const { get, set, bridge } = await openStore()
  const atOnce = bridge.answers['session:switch']
  bridge.answers['session:switch'] = late
  const first = get().switchSession(sessionFile('b'))
  expect(get().composerFocusRequested).toBe(true)
  await eventually(() => expect(bridge.callsTo('session:switch')).toHaveLength(1))
  set({ composerFocusRequested: false })
  const second = get().switchSession(sessionFile('c'))
  expect(get().composerFocusRequested).toBe(true)
  get().queuePrompt('w1', 'for c', [])
  bridge.answers['session:switch'] = atOnce
  answer()
  await Promise.all([first, second])
  await eventually(() => expect(bridge.callsTo('vell:prompt')).toHaveLength(1))
  expect(get()).toMatchObject({ activeSessionRuntimeId: 'c', sendQueues: {} })
})

test('what is written on the way to a session of another project comes back when it cannot be opened', async () => {
  const { get, set, bridge } = await openStore({
    'session:switch': () => Promise.reject(new Error('gone')),
  })
  set({ awaitedWorkspaceId: 'w2' })
  get().queuePrompt('w2', 'for b', [])
  set({ awaitedWorkspaceId: null, activeWorkspace: { ...get().activeWorkspace!, id: 'w2' } })
  await get().switchSession(sessionFile('b'))
  expect(get().takeReturnedDraft('w2')?.text).toBe('for b')
  expect(bridge.callsTo('vell:prompt')).toEqual([])
})

test('a prompt written while the agent restarts goes out though the session gets another file', async () => {
  const { get, bridge } = await openStore()
  const restarting = runtime('a', { status: 'starting', pid: null })
  get().handleSessionRuntime(restarting)
  get().queuePrompt('w1', 'first', [])
  get().handleSessionRuntime({ ...restarting, ...RUNNING, sessionPath: sessionFile('anew') })
  await eventually(() =>
    expect(bridge.callsTo('vell:prompt')).toMatchObject([['first', undefined]]),
  )
})

test.each([
  ['in front', true],
  ['behind another session', false],
])('when a turn is cut short %s, only what is written since goes out', async (_where, active) => {
  const { get, bridge } = await openStore()
  const record = (changes: object) =>
    get().handleSessionRuntime(runtime('a', { active, ...changes }))
  record({ activity: 'working', active: true })
  get().queuePrompt('w1', 'ship', [])
  if (!active) await get().switchSession(sessionFile('b'))
  record({ wasCutShort: true })
  record({ wasCutShort: true, status: 'starting', pid: null })
  const isBack = active || get().switchSession(sessionFile('a'))
  get().queuePrompt('w1', 'look first', [])
  record({ wasCutShort: true })
  await isBack
  await eventually(() =>
    expect(bridge.callsTo('vell:prompt')).toMatchObject([['look first', undefined]]),
  )
  expect(get().sendQueues).toMatchObject({ w1: [{ text: 'ship' }] })
})

test.each([
  ['its agent starts', { vellStatus: 'starting' }],
  ['its project is opened', { activeWorkspace: null, awaitedWorkspaceId: WORKSPACE.id }],
] as const)(
  'of what is written while %s, all but the first waits in its session for the turn to end',
  async (_when, before) => {
    const { get, set, bridge, settle } = await openStore()
    const record = (changes: object) => get().handleSessionRuntime(runtime('a', changes))
    set(before)
    for (const text of ['first', 'second']) get().queuePrompt('w1', text, [])
    set({ vellStatus: 'running', activeWorkspace: WORKSPACE, awaitedWorkspaceId: null })
    await eventually(() => expect(bridge.callsTo('vell:prompt')).toHaveLength(1))
    record({ activity: 'working' })
    void get().reloadActiveSession()
    get().queuePrompt('w1', 'third', [])

    await get().switchSession(sessionFile('b'))
    await eventually(() => expect(get().sessionLoading).toBe(false))
    record({ active: false, wasCutShort: true })
    await get().switchSession(sessionFile('a'))
    await eventually(() => expect(get().sessionLoading).toBe(false))
    await settle()
    expect(bridge.callsTo('vell:prompt')).toMatchObject([['first', undefined]])
    expect(get().sendQueues).toMatchObject({ w1: [{ text: 'second' }, { text: 'third' }] })
  },
)

test('a stop pauses what waits in its session, whatever is asked in another', async () => {
  const { get, set, bridge, emit, settle } = await openStore({ 'vell:abort': () => reply({}) })
  const sent = () => bridge.callsTo('vell:prompt').map(([text]) => text)
  const show = async (name: string) => {
    await get().switchSession(sessionFile(name))
    await eventually(() => expect(get().sessionLoading).toBe(false))
    await settle()
  }
  set({ isStreaming: true })
  get().queuePrompt('w1', 'ship', [])
  await get().abort()
  await show('b')
  await get().sendPrompt('what is this?')
  get().queuePrompt('w1', 'go on', [])
  emit(START, END)
  await eventually(() => expect(sent()).toEqual(['what is this?', 'go on']))
  emit(START, END)
  await show('a')
  expect(sent()).toEqual(['what is this?', 'go on'])
  expect(get().sendQueues).toMatchObject({ w1: [{ text: 'ship' }] })
})

test('what is written while a turn is being stopped goes out at its end, also if it was steered', async () => {
  const [late, answer] = held(reply({}))
  const { get, set, bridge, emit } = await openStore({ 'vell:abort': late })
  set({ isStreaming: true })
  get().queuePrompt('w1', 'ship', [])
  const stopped = get().abort()
  await get().sendPrompt('a steer')
  get().queuePrompt('w1', 'rather look', [])
  emit(END)
  answer()
  await stopped
  expect(bridge.callsTo('vell:prompt')).toEqual([['rather look', undefined]])
  expect(get()).toMatchObject({ isStreaming: true, sendQueues: { w1: [{ text: 'ship' }] } })
})

test('a turn that ends while another session is being opened leaves what waits for the return', async () => {
  const [late, finish] = held(runtime('new', { sessionPath: null }))
  const { get, set, bridge, emit } = await openStore({ 'session:new': late })
  set({ isStreaming: true })
  get().queuePrompt('w1', 'next', [])
  const created = get().createNewSession()
  emit(END)
  finish()
  await created
  expect(bridge.callsTo('vell:prompt')).toEqual([])
  await get().switchSession(sessionFile('a'))
  await eventually(() => expect(bridge.callsTo('vell:prompt')).toEqual([['next', undefined]]))
})

test('a prompt that waits goes on with its conversation when that is forked', async () => {
  const { get, set, bridge, emit } = await openStore()
  set({ isStreaming: true })
  get().queuePrompt('w1', 'next', [])
  get().handleSessionRuntime(runtime('a', { sessionPath: sessionFile('fork') }))
  emit({ type: 'agent_end' })
  await eventually(() => expect(bridge.callsTo('vell:prompt')).toMatchObject([['next', undefined]]))
})

test.each([
  ['its agent still starts', { status: 'starting' }, {}],
  ['it has no file yet', { sessionPath: null }, {}],
  ['its file is deleted with it', {}, { deleted: true }],
  ['its conversation can be opened again', {}, {}],
] as const)('a prompt comes back from a tab that is closed when %s', async (_when, tab, result) => {
  const closed = runtime('a', { ...tab, active: false, closed: true })
  const { get, set } = await openStore({
    'session:close-runtime': () => {
      get().handleSessionRuntime(closed)
      return { ...closed, replacementSessionPath: null, ...result } as never
    },
  })
  set({ sessionState: null })
  get().handleSessionRuntime(runtime('a', tab))
  for (const text of ['one', 'two']) get().queuePrompt('w1', text, [])
  await get().closeSessionTab('a')
  expect(get().sendQueues).toEqual({})
  expect(get().takeReturnedDraft('w1')?.text).toBe('one\n\ntwo')
})

test('a prompt that the agent was being started for comes back when the tab is closed meanwhile', async () => {
  const [late, finish] = held({ ...RUNNING, status: 'stopped', pid: null } as const)
  const { get, set, settle } = await openStore({ 'vell:start': late })
  const tab = runtime('a', { status: 'stopped', sessionPath: null })
  set({ sessionState: null, vellStatus: 'stopped', sessionRuntimes: { a: tab } })
  get().queuePrompt('w1', 'early', [])
  const sent = get().sendQueuedPromptNow('w1', get().sendQueues.w1![0]!.id)
  await settle()
  get().handleSessionRuntime({ ...tab, active: false, closed: true })
  finish()
  await sent
  expect(get().sendQueues).toEqual({})
  expect(get().takeReturnedDraft('w1')?.text).toBe('early')
})
