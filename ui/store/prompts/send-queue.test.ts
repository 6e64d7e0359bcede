import { expect, test } from 'vitest'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { eventually } from '../../../test/eventually'
import {
  held,
  openStore,
  RUNNING,
  refusal,
  reply,
  runtime,
  sessionFile,
  WORKSPACE,
} from '../testing'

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

test.each([
  ['an answer', END],
  ['a retry', { type: 'auto_retry_end', success: false }],
])('what is sent while %s is being stopped begins the next turn', async (_what, end) => {
  const [late, answer] = held(reply({}))
  const { get, set, bridge, emit, settle } = await openStore({ 'vell:abort': late })
  set({ isStreaming: true })
  get().queuePrompt('w1', 'ship', [])
  void get().abort()
  await get().sendPrompt('rather look')
  get().queuePrompt('w1', 'then mend', [])
  emit(end)
  answer()
  await settle()
  expect(bridge.callsTo('vell:steer')).toEqual([])
  expect(bridge.callsTo('vell:prompt')).toEqual([['rather look', undefined]])
  expect(get()).toMatchObject({
    isStreaming: true,
    sendQueues: { w1: [{ text: 'ship' }, { text: 'then mend' }] },
  })
})

test.each([
  ['begins a turn when that has succeeded', reply({}), 'vell:prompt'],
  ['steers the turn when that has failed', refusal('busy'), 'vell:steer'],
] as const)('what is to go out now waits for a stop, and %s', async (_then, outcome, command) => {
  const [late, answer] = held(outcome)
  const { get, set, bridge, settle } = await openStore({ 'vell:abort': late })
  set({ isStreaming: true })
  get().queuePrompt('w1', 'look', [])
  void get().abort()
  void get().sendQueuedPromptNow('w1', get().sendQueues.w1![0]!.id)
  await settle()
  expect(get().sendQueues).toMatchObject({ w1: [{ text: 'look' }] })
  answer()
  await settle()
  expect(bridge.callsTo(command)).toEqual([['look', undefined]])
  expect(get().sendQueues).toEqual({})
})

test('a stop concerns only its own session, also after a look at another', async () => {
  const [late] = held(reply({}))
  const { get, set, bridge } = await openStore({
    'vell:abort': late,
    'session:switch': (path) =>
      runtime(path === sessionFile('a') ? 'a' : 'b', { activity: 'working' }),
  })
  set({ isStreaming: true })
  void get().abort()
  await get().switchSession(sessionFile('b'))
  await get().sendPrompt('for b')
  await get().switchSession(sessionFile('a'))
  await get().sendPrompt('for a')
  expect(bridge.callsTo('vell:steer')).toEqual([['for b', undefined]])
  expect(get().sendQueues).toMatchObject({ w1: [{ text: 'for a' }] })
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

test.each<[string, Partial<SessionRuntimeInfo>]>([
  ['is closed', { closed: true }],
  ['is left and the start fails', { status: 'error' }],
])('a prompt that the agent was being started for comes back when the tab %s', async (_, end) => {
  const [late, finish] = held({ ...RUNNING, status: 'stopped', pid: null } as const)
  const { get, set, settle } = await openStore({ 'vell:start': late })
  const tab = runtime('a', { status: 'stopped', sessionPath: null })
  set({ sessionState: null, vellStatus: 'stopped', sessionRuntimes: { a: tab } })
  get().queuePrompt('w1', 'early', [])
  const sent = get().sendQueuedPromptNow('w1', get().sendQueues.w1![0]!.id)
  await settle()
  get().handleSessionRuntime({ ...tab, active: false, ...end })
  finish()
  await sent
  expect(get().sendQueues).toEqual({})
  expect(get().takeReturnedDraft('w1')?.text).toBe('early')
})

test.each(['after', 'before'])(
  'what waits for a start comes back when that fails %s the user has gone on to a session',
  async (when) => {
    const { get, set } = await openStore()
    const tab = runtime('a', { sessionPath: null, status: 'starting' })
    const failed = { ...tab, status: 'error' } as const
    set({ sessionState: null })
    get().handleSessionRuntime(tab)
    for (const text of ['one', 'two']) get().queuePrompt('w1', text, [])
    get().handleSessionRuntime(when === 'before' ? failed : { ...tab, active: false })
    expect(get().sendQueues.w1).toHaveLength(2)
    get().handleSessionRuntime({ ...failed, active: false })
    expect(get().sendQueues).toEqual({})
    expect(get().takeReturnedDraft('w1')?.text).toBe('one\n\ntwo')
    // Mission Control still tells of the failure.
    expect(get().sessionRuntimes.a).toMatchObject({ status: 'error' })
  },
)
