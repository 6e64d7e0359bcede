import { describe, expect, test } from 'vitest'
import { CodedError } from '../../../shared/bridge/coded-error'
import { buildPlanningPrompt } from '../../../shared/prompts/planning-prompt'
import { DEFAULT_SETTINGS } from '../../../shared/settings/app-settings'
import type { ComposerAttachment } from '../../../shared/types/files'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { eventually } from '../../../test/eventually'
import type { FakeBridge } from '../../../test/fake-bridge'
import { buildImplementationPrompt } from '../../model/council'
import { composePrompt } from '../../model/prompts/compose-prompt'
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

const FILE: ComposerAttachment = {
  kind: 'text',
  name: 'notes.txt',
  path: '/notes.txt',
  content: 'see #inside',
}
const OTHER = { ...WORKSPACE, id: 'w2', path: '/other' }
const END = { type: 'agent_end' }

/** A main process whose agent comes up when the test lets it. */
function slowStart() {
  let finish = (_status: 'running' | 'error') => {}
  return {
    finish: (status: 'running' | 'error') => finish(status),
    answers: {
      'vell:start': () =>
        new Promise<never>((resolve) => {
          finish = (status) =>
            resolve({ status, pid: 1, error: null, engine: 'vell', startupPhase: null } as never)
        }),
      'permission-rules:workspace-status': () => ({ hasWorkspaceRules: false }) as never,
      'workspace:set-active': () => OTHER,
      'session:resume-target': () => null,
    },
  }
}

describe('a prompt sent before the agent runs', () => {
  test('goes to it once it does', async () => {
    const start = slowStart()
    const { get, set, bridge, settle } = await openStore(start.answers)
    set({ vellStatus: 'stopped' })
    const sent = get().sendPrompt('go')
    await settle()
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    start.finish('running')
    await sent
    expect(bridge.callsTo('vell:prompt')).toEqual([['go', undefined]])
  })

  test('starts another when that ended while its session was still being read', async () => {
    const [late, answer] = held(reply({}))
    const { get, set, bridge } = await openStore({
      'vell:start': () => ({ ...RUNNING, error: null }) as never,
      'permission-rules:workspace-status': () => ({ hasWorkspaceRules: false }) as never,
    })
    set({ vellStatus: 'stopped' })
    const atOnce = bridge.answers['session:get-state']
    bridge.answers['session:get-state'] = late as never
    const started = get().startVell()
    await eventually(() => expect(get().vellStatus).toBe('running'))
    set({ vellStatus: 'stopped' })
    bridge.answers['session:get-state'] = atOnce
    const sent = get().sendPrompt('go')
    await eventually(() => expect(bridge.callsTo('vell:prompt')).toEqual([['go', undefined]]))
    expect(bridge.callsTo('vell:start')).toHaveLength(2)
    answer()
    await Promise.all([started, sent])
  })

  test('goes to it also when main was restarting it unnoticed', async () => {
    const start = slowStart()
    const { get, bridge, contents } = await openStore(start.answers)
    const answer = bridge.answers['vell:prompt']
    bridge.answers['vell:prompt'] = () => {
      get().handleSessionRuntime(runtime('a', { status: 'stopped', pid: null }))
      const error = new CodedError('AGENT_NOT_RUNNING', 'Vell 进程未在运行')
      return Promise.reject(new Error(`Error invoking remote method 'vell:prompt': ${error}`))
    }
    const sent = get().sendPrompt('go')
    await eventually(() => expect(bridge.callsTo('vell:start')).toHaveLength(1))
    bridge.answers['vell:prompt'] = answer
    start.finish('running')
    await sent
    expect(bridge.callsTo('vell:prompt')).toHaveLength(2)
    expect(contents()).toEqual(['user: go'])
    expect(get().isStreaming).toBe(true)
  })

  test("comes back to the composer when the agent doesn't start", async () => {
    const start = slowStart()
    const { get, set, bridge, settle } = await openStore(start.answers)
    set({ vellStatus: 'stopped' })
    const { message, options } = composePrompt('go', [FILE])
    const sent = get().sendPrompt(message, options)
    await settle()
    start.finish('error')
    await sent
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    const returned = get().takeReturnedDraft('w1')
    expect(returned).toMatchObject({
      text: 'go',
      attachments: [{ name: 'notes.txt', content: 'see #inside' }],
    })
    expect(composePrompt(returned!.text, returned!.attachments).message).toBe(message)
    expect(get().takeReturnedDraft('w1')).toBeNull()
  })

  test('waits as a draft of its own workspace when the user has left that', async () => {
    const start = slowStart()
    const { get, set, bridge, settle } = await openStore(start.answers)
    set({ vellStatus: 'stopped', workspaces: [WORKSPACE, OTHER] })
    const sent = get().sendPrompt('go')
    await settle()
    await get().activateWorkspace('w2')
    set({ vellStatus: 'running' })
    start.finish('running')
    await sent
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    expect(get().composerDrafts).toEqual({ w1: { text: 'go', attachments: [] } })
    expect(get().messages).toEqual([])
  })

  test('stays in the queue it came from, which then waits', async () => {
    const start = slowStart()
    const { get, set, settle } = await openStore(start.answers)
    get().queuePrompt('w1', 'first', [])
    get().queuePrompt('w1', 'second', [FILE])
    const [, second] = get().sendQueues.w1!
    set({ vellStatus: 'stopped' })
    const sent = get().sendQueuedPromptNow('w1', second!.id)
    await settle()
    start.finish('error')
    await sent
    expect(get().sendQueues.w1).toMatchObject([
      { text: 'first', heldAfter: 'stop' },
      { text: 'second', heldAfter: 'stop' },
    ])
  })

  test('holds nothing back in the project that the user has gone on to', async () => {
    const start = slowStart()
    const { get, set, settle } = await openStore(start.answers)
    set({
      vellStatus: 'stopped',
      activeSessionRuntimeId: null,
      sessionState: null,
      workspaces: [WORKSPACE, OTHER],
    })
    get().queuePrompt('w1', 'early', [])
    const sent = get().sendQueuedPromptNow('w1', get().sendQueues.w1![0]!.id)
    await settle()
    await get().activateWorkspace('w2')
    set({ vellStatus: 'starting' })
    get().queuePrompt('w2', 'there', [])
    start.finish('error')
    await sent
    expect(get().sendQueues.w2).toMatchObject([{ text: 'there', heldAfter: null }])
  })

  test('waits in the queue while the agent starts, behind none that was paused', async () => {
    const start = slowStart()
    const { get, set, bridge, settle, emit } = await openStore(start.answers)
    const sent = () => bridge.callsTo('vell:prompt').map(([text]) => text)
    get().queuePrompt('w1', 'paused', [])
    await get().abort()
    set({ vellStatus: 'starting' })
    void get().startVell()
    for (const text of ['first', 'second']) get().queuePrompt('w1', text, [])
    await settle()
    expect(sent()).toEqual([])
    start.finish('running')
    await eventually(() => expect(sent()).toEqual(['first']))
    await settle()
    expect(get().sendQueues.w1).toMatchObject([{ text: 'paused' }, { text: 'second' }])
    emit({ type: 'agent_start' }, END)
    await settle()
    expect(sent()).toEqual(['first', 'paused'])
  })

  test('goes before what was written while the agent started for it', async () => {
    const start = slowStart()
    const { get, set, bridge, settle } = await openStore(start.answers)
    set({ vellStatus: 'stopped' })
    const sent = get().sendPrompt('first')
    set({ vellStatus: 'starting' })
    get().queuePrompt('w1', 'second', [])
    await settle()
    start.finish('running')
    await sent
    await settle()
    expect(bridge.callsTo('vell:prompt').map(([text]) => text)).toEqual(['first'])
    expect(get().sendQueues.w1).toMatchObject([{ text: 'second' }])
  })

  test('waits for the user when that agent fails, also once the next one runs', async () => {
    const start = slowStart()
    const { get, set, bridge, settle } = await openStore(start.answers)
    set({ vellStatus: 'starting' })
    void get().startVell()
    get().queuePrompt('w1', 'go', [])
    await settle()
    start.finish('error')
    await settle()
    expect(get()).toMatchObject({ sendQueues: { w1: [{ text: 'go', heldAfter: 'failure' }] } })
    set({ vellStatus: 'starting' })
    void get().startVell()
    await settle()
    start.finish('running')
    await settle()
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    await get().sendQueuedPromptNow('w1', get().sendQueues.w1![0]!.id)
    expect(bridge.callsTo('vell:prompt')).toEqual([['go', undefined]])
  })

  // The latter once the user has left the project.
  test.each(['up for approval', 'as a draft'])('leaves its council plan %s', async (place) => {
    const start = slowStart()
    const { get, set, settle } = await openStore(start.answers)
    const councilRun = {
      phase: 'awaiting-approval' as const,
      workspace: { id: 'w1', name: 'project' },
      request: 'r',
      results: [],
      consensus: 'the plan',
    }
    set({ vellStatus: 'stopped', councilRun })
    const approved = get().approveCouncilPlan()
    await settle()
    const hasLeft = place === 'as a draft'
    if (hasLeft) set({ activeWorkspace: { ...WORKSPACE, id: 'w2' } })
    start.finish('error')
    await approved
    expect(get().councilRun).toBe(hasLeft ? null : councilRun)
    const plan = { text: buildImplementationPrompt('the plan'), attachments: [] }
    expect(get().composerDrafts).toEqual(hasLeft ? { w1: plan } : {})
  })
})

describe('a prompt written while its session is on its way', () => {
  const toMain = ({ calls }: FakeBridge) =>
    calls.flatMap(({ channel, args }) =>
      channel === 'session:switch' || channel === 'vell:prompt' ? [args[0]] : [],
    )

  test('follows the history of the last session when the page has just started', async () => {
    let resume = (_file: string | null) => {}
    const { get, set, bridge, contents } = await openStore({
      'session:resume-target': () =>
        new Promise((resolve) => {
          resume = resolve
        }),
    })
    set({ vellStatus: 'stopped', activeSessionRuntimeId: null, sessionState: null })
    void get().openLastSession()
    get().queuePrompt('w1', 'go on', [])
    resume(sessionFile('b'))
    await eventually(() => expect(contents()).toEqual(['assistant: history of b', 'user: go on']))
    expect(toMain(bridge)).toEqual([sessionFile('b'), 'go on'])
  })

  test('stays paused when the turn it came into was stopped', async () => {
    const { get, set, bridge, settle } = await openStore({ 'vell:abort': () => reply({}) })
    set({ isStreaming: true, sessionLoading: true })
    get().queuePrompt('w1', 'later', [])
    await get().abort()
    set({ sessionLoading: false })
    await settle()
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    expect(get().sendQueues.w1).toMatchObject([{ text: 'later' }])
  })

  test('waits for the agent of a session that had been stopped', async () => {
    const { get, bridge, settle } = await openStore({
      'session:switch': async () => {
        get().handleSessionRuntime(runtime('b', { status: 'stopped', pid: null }))
        await new Promise((resolve) => setImmediate(resolve))
        return runtime('b', { status: 'starting' })
      },
    })
    get().handleSessionRuntime(runtime('b'))
    get().queuePrompt('w1', 'for b', [])
    get().handleSessionRuntime(runtime('a'))
    await get().switchSession(sessionFile('b'))
    await settle()
    expect(get().sendQueues.w1).toMatchObject([{ heldAfter: null }])
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    get().handleSessionRuntime(runtime('b'))
    await eventually(() => expect(bridge.callsTo('vell:prompt')).toEqual([['for b', undefined]]))
  })

  test('starts no session of its own while the next one is on its way', async () => {
    let finish = () => {}
    const { get, bridge } = await openStore({
      'session:switch': (path) =>
        path === sessionFile('c')
          ? runtime('c')
          : new Promise((resolve) => {
              finish = () => resolve(runtime('b'))
            }),
      'session:new': () => runtime('new', { sessionPath: null }),
    })
    const first = get().switchSession(sessionFile('b'))
    await eventually(() => expect(bridge.callsTo('session:switch')).toHaveLength(1))
    get().handleSessionRuntime(runtime('b'))
    const second = get().switchSession(sessionFile('c'))
    finish()
    await new Promise((resolve) => setImmediate(resolve))
    await get().sendPrompt('for b')
    await Promise.all([first, second])
    expect(bridge.callsTo('session:new')).toEqual([])
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    expect(get().takeReturnedDraft('w1')?.text).toBe('for b')
  })

  test('is for that session only, and comes back when it cannot be opened', async () => {
    const finish: ((isOpened: boolean) => void)[] = []
    const { get, bridge, settle, contents } = await openStore({
      'session:switch': (path) =>
        new Promise((resolve, reject) => {
          const opened = runtime(path.includes('b') ? 'b' : 'c')
          finish.push((isOpened) => (isOpened ? resolve(opened) : reject(new Error('gone'))))
        }),
    })
    void get().switchSession(sessionFile('b'))
    await eventually(() => expect(finish).toHaveLength(1))
    get().queuePrompt('w1', 'for b', [])
    void get().switchSession(sessionFile('c'))
    finish[0]!(true)
    await eventually(() => expect(finish).toHaveLength(2))
    get().queuePrompt('w1', 'for c', [])
    finish[1]!(false)
    await eventually(() => expect(contents()).toEqual(['system: Switch session error: gone']))
    await settle()
    expect(get().takeReturnedDraft('w1')?.text).toBe('for c')

    void get().switchSession(sessionFile('b'))
    await eventually(() => expect(finish).toHaveLength(3))
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    get().handleSessionRuntime(runtime('b'))
    finish[2]!(true)
    await eventually(() => expect(bridge.callsTo('vell:prompt')).toEqual([['for b', undefined]]))
  })
})

test('while main moves to a new session, no prompt goes out', async () => {
  let finish = (_runtime: SessionRuntimeInfo) => {}
  const { get, bridge } = await openStore({
    'session:new': () =>
      new Promise((resolve) => {
        finish = resolve
      }),
  })
  const created = get().createNewSession()
  await get().sendPrompt('sent')
  get().queuePrompt('w1', 'queued', [])
  finish(runtime('new', { status: 'starting', sessionPath: null }))
  await created
  expect(bridge.callsTo('vell:prompt')).toEqual([])
  expect(get().sendQueues).toEqual({})
  expect(get().takeReturnedDraft('w1')?.text).toBe('sent\n\nqueued')
})

test('while the shown tab is being closed, no prompt goes out to the next one', async () => {
  const [late, finish] = held({ replacementSessionPath: sessionFile('b') } as never)
  const { get, bridge } = await openStore({
    'session:close-runtime': late,
  })
  const closed = get().closeSessionTab('a')
  await get().sendPrompt('for a')
  expect(bridge.callsTo('vell:prompt')).toEqual([])
  expect(get().takeReturnedDraft('w1')?.text).toBe('for a')
  get().handleSessionRuntime(runtime('a', { closed: true, active: false }))
  get().handleSessionRuntime(runtime('b'))
  await get().sendPrompt('for b')
  expect(bridge.callsTo('vell:prompt')).toHaveLength(1)
  finish()
  await closed
})

test('in plan mode the agent gets the preamble, and the chat shows only what was typed', async () => {
  const { get, set, bridge } = await openStore()
  set({ settings: { ...DEFAULT_SETTINGS, permissionMode: 'plan-readonly' } })
  await get().sendPrompt('go')
  expect(bridge.callsTo('vell:prompt')).toEqual([[buildPlanningPrompt('go'), undefined]])
  expect(get().messages).toMatchObject([{ role: 'user', content: 'go' }])
})

test('tags are read from the typed text only', async () => {
  const { get, bridge, settle } = await openStore({
    'tag:add': (_session, tag) => [tag],
    'tag:get-all-used': () => [],
  })
  const { message } = composePrompt('tidy #Docs and #ui-2', [FILE])
  const plan = buildImplementationPrompt('Paint it #fff, as in #40')
  for (const prompt of [message, plan, `now #Go:\n\n${plan}`]) await get().sendPrompt(prompt)
  await settle()
  expect(bridge.callsTo('tag:add')).toEqual([
    ['a', 'docs'],
    ['a', 'ui-2'],
    ['a', 'go'],
  ])
})

test.each(['sendPrompt', 'sendSteer', 'sendFollowUp'] as const)(
  'a refusal in the middle of a turn is told as a failure (%s)',
  async (action) => {
    const refuse = () => refusal('not now')
    const { get, set, contents } = await openStore({
      'vell:steer': refuse,
      'vell:follow-up': refuse,
    })
    set({ isStreaming: true })
    await get()[action]('faster')
    expect(contents().at(-1)).toMatch(/rror: not now$/)
    expect(get().isStreaming).toBe(true)
  },
)

describe('a turn without an agent run', () => {
  test('ends, and the next queued prompt goes out', async () => {
    const { get, bridge, settle } = await openStore({
      'vell:prompt': () => reply({ agentInvoked: false }),
    })
    get().queuePrompt('w1', 'next', [])
    await get().sendPrompt('/help')
    await settle()
    expect(bridge.callsTo('vell:prompt').map(([text]) => text)).toEqual(['/help', 'next'])
    expect(get().isStreaming).toBe(false)
  })

  test('holds the queue when the prompt was refused', async () => {
    const { get, contents, bridge } = await openStore({ 'vell:prompt': () => refusal('busy') })
    get().queuePrompt('w1', 'next', [])
    await get().sendPrompt('go')
    expect(contents()).toEqual(['user: go', 'system: Error: busy'])
    expect(get()).toMatchObject({
      isStreaming: false,
      sendQueues: { w1: [{ heldAfter: 'failure' }] },
    })
    expect(bridge.callsTo('vell:prompt')).toHaveLength(1)
  })

  test('is noticed when the agent says that it does nothing', async () => {
    const { get } = await openStore({ 'session:get-state': () => reply({ isStreaming: false }) })
    await get().sendPrompt('go')
    expect(get().isStreaming).toBe(false)
  })
})

test.each([
  ['was refused', () => refusal('no key'), 'go'],
  ['reached no agent', () => Promise.reject(new Error('gone')), 'go'],
  ['was answered by a command', () => reply({ agentInvoked: false }), undefined],
] as const)(
  'a prompt that %s is returned when the chat is left, unless it was read',
  async (_what, answer, returned) => {
    const { get, bridge, settle } = await openStore({ 'vell:prompt': answer })
    await get().sendPrompt('go')
    await get().switchSession(sessionFile('b'))
    await settle()
    expect(get().takeReturnedDraft('w1')?.text).toBe(returned)

    await get().sendPrompt('go')
    bridge.answers['vell:prompt'] = () => reply({})
    await get().sendPrompt('read')
    await get().switchSession(sessionFile('a'))
    expect(get().takeReturnedDraft('w1')).toBeNull()
  },
)

describe('the send queue', () => {
  test('sends one prompt at the end of each turn, and none after a stop', async () => {
    const { get, emit, bridge, settle } = await openStore({ 'vell:abort': () => reply({}) })
    const sent = () => bridge.callsTo('vell:prompt').map(([text]) => text)
    for (const text of ['one', 'two', 'three']) get().queuePrompt('w1', text, [])
    emit({ type: 'agent_start' }, END)
    await settle()
    expect(sent()).toEqual(['one'])
    emit({ type: 'agent_start' })
    await get().abort()
    emit(END)
    await settle()
    expect(sent()).toEqual(['one'])
    await get().sendPrompt('typed')
    // The stopped turn may end as late as this.
    emit(END)
    expect(sent()).toEqual(['one', 'typed'])
    expect(get().isStreaming).toBe(true)
    emit({ type: 'agent_start' }, END)
    await settle()
    expect(sent()).toEqual(['one', 'typed', 'two'])
  })

  test('sends a prompt only to the session it was queued in', async () => {
    const { get, emit, bridge, settle } = await openStore()
    get().queuePrompt('w1', 'for a', [])
    const [prompt] = get().sendQueues.w1!
    await get().switchSession(sessionFile('b'))
    await settle()
    emit({ type: 'agent_start' }, END)
    await get().sendQueuedPromptNow('w1', prompt!.id)
    await settle()
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    await get().switchSession(sessionFile('a'))
    await settle()
    emit({ type: 'agent_start' }, END)
    await eventually(() => expect(bridge.callsTo('vell:prompt')).toEqual([['for a', undefined]]))
    expect(get().sendQueues).toEqual({})
  })

  test('still knows its session when that gets a file', async () => {
    const { get, set, bridge } = await openStore()
    set({ sessionState: null, sessionRuntimes: { a: runtime('a', { sessionPath: null }) } })
    get().queuePrompt('w1', 'later', [])
    get().handleSessionRuntime(runtime('a'))
    await get().sendQueuedPromptNow('w1', get().sendQueues.w1![0]!.id)
    expect(bridge.callsTo('vell:prompt')).toHaveLength(1)
  })
})

test('a draft is kept for workspaces that exist, and only with content', async () => {
  const { get } = await openStore()
  const draft = (text: string) => ({ text, attachments: [] })
  get().saveComposerDraft('w1', draft(' '))
  get().saveComposerDraft('gone', draft('text'))
  expect(get().composerDrafts).toEqual({ w1: draft(' ') })
  get().saveComposerDraft('w1', draft(''))
  expect(get().composerDrafts).toEqual({})
})

test('a prompt is recalled once, however often it was sent in a row', async () => {
  const { get } = await openStore()
  for (const text of ['one', ' one ', '', 'two', 'one']) get().recordPrompt(text)
  expect(get().promptHistory).toEqual(['one', 'two', 'one'])
  const history = get().promptHistory
  get().recordPrompt('one')
  expect(get().promptHistory).toBe(history)
})

test.each([
  [' /Workflows ', false],
  ['/workflows run tour', true],
])('%j opens the workflow panel, and goes to the agent: %s', async (command, isSent) => {
  const { get, bridge } = await openStore()
  await get().sendPrompt(command)
  expect(bridge.callsTo('vell:prompt')).toEqual(isSent ? [[command, undefined]] : [])
  expect(get().workflowPanelOpen).toBe(true)
})

test('a run that starts after the user has left the chat does not cover their view', async () => {
  const { get, bridge } = await openStore()
  get().setCurrentView('mission-control')
  await get().sendPrompt('/workflows run tour')
  expect(bridge.callsTo('vell:prompt')).toHaveLength(1)
  expect(get().workflowPanelOpen).toBe(false)
})
