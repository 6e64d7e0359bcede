import { describe, expect, test, vi } from 'vitest'
import { buildPlanningPrompt } from '../../../shared/prompts/planning-prompt'
import { shortenText } from '../../../shared/text/shortened-text'
import type { SessionRuntimeInfo } from '../../../shared/types/workspace'
import { eventually } from '../../../test/eventually'
import { retryPrompt, wholePrompt } from '../prompts/send-again'
import {
  assistant,
  held,
  openStore,
  RUNNING,
  reply,
  runtime,
  sessionFile,
  WORKSPACE,
} from '../testing'

const text = (delta: string, offset: number) => ({
  type: 'message_update',
  assistantMessageEvent: { type: 'text_delta', delta, offset },
})

test('a session of any name has its own tags and marks only', async () => {
  const { get } = await openStore({ 'tag:get-all': () => ({ a: ['x'] }) })
  const { archivedSessions } = get()
  await get().loadTags()
  expect(get().getTagsForSession('constructor')).toEqual([])
  expect('constructor' in get().autoTags || 'constructor' in archivedSessions).toBe(false)
})

describe('switching sessions', () => {
  test('a burst of clicks reaches main once, with the last of them', async () => {
    const { get, bridge, contents } = await openStore()
    await Promise.all(['b', 'c', 'd'].map((name) => get().switchSession(sessionFile(name), '/p')))
    expect(bridge.callsTo('session:switch')).toEqual([[sessionFile('d'), '/p']])
    await eventually(() => expect(contents()).toEqual(['assistant: history of d']))
    expect(get()).toMatchObject({ activeSessionRuntimeId: 'd', sessionLoading: false })
  })

  test('clicking another session and then the shown one stays on the shown one', async () => {
    const { get, bridge, set } = await openStore()
    const messages = [{ id: '1', role: 'user' as const, content: 'here', timestamp: 1 }]
    set({ messages })
    const away = get().switchSession(sessionFile('b'))
    await get().switchSession(sessionFile('a'))
    await away
    expect(bridge.callsTo('session:switch')).toEqual([])
    expect(get()).toMatchObject({ activeSessionRuntimeId: 'a', messages })
  })

  test('what the left agent still says stays out of the new chat', async () => {
    let finish = (_runtime: SessionRuntimeInfo) => {}
    const { get, emit, bridge, contents } = await openStore({
      'session:switch': () =>
        new Promise((resolve) => {
          finish = resolve
        }),
    })
    emit({ type: 'agent_start' })
    const switched = get().switchSession(sessionFile('b'))
    await eventually(() => expect(bridge.callsTo('session:switch')).toHaveLength(1))
    expect(get().timelineEvents).toMatchObject([{ status: 'success' }])
    emit(text('old', 0), { type: 'message_end', message: assistant('old') })
    get().handleSessionRuntime(runtime('a', { activity: 'working' }))
    expect(get()).toMatchObject({ messages: [], isStreaming: false, activeSessionRuntimeId: null })
    get().handleSessionRuntime(runtime('b', { activity: 'working' }))
    emit(text('new', 0))
    finish(runtime('b', { activity: 'working' }))
    await switched
    expect(get().streamingContent).toBe('new')
    await eventually(() => expect(contents()).toEqual(['assistant: history of a']))
  })

  test('text that one session still owes does not keep the next one from getting its own', async () => {
    let fetches = 0
    const { get, emit } = await openStore({
      'session:switch': () => runtime('b', { activity: 'working' }),
      'session:get-messages': () => reply({ messages: [] }),
      'session:get-streaming-text': () =>
        fetches++ === 0 ? new Promise(() => {}) : { content: 'new', thinking: '' },
    })
    emit({ type: 'agent_start' }, text('d', 2))
    await get().switchSession(sessionFile('b'))
    await eventually(() => expect(get().streamingContent).toBe('new'))
  })

  test('a refusal leaves a chat from which the next prompt starts a session of its own', async () => {
    const { get, contents, bridge } = await openStore({
      'session:switch': () => {
        throw new Error('gone')
      },
      'session:new': () => runtime('new', { sessionPath: null }),
    })
    await get().switchSession(sessionFile('b'))
    expect(contents()).toEqual(['system: Switch session error: gone'])
    await get().sendPrompt('go')
    expect(bridge.calls.map(({ channel }) => channel)).toContain('session:new')
    expect(get().activeSessionRuntimeId).toBe('new')
    expect(contents()).toEqual(['user: go'])
  })

  test.each([
    ['knows of it', true],
    ['was written down before', false],
  ])(
    'what comes on the way back to a session at work stands below its history, which %s',
    async (_, isKnown) => {
      const call = { type: 'toolCall' as const, id: 't', name: 'bash', arguments: {} }
      const at = (timestamp: number, text: string, calls = [] as (typeof call)[]) =>
        assistant('', { timestamp, content: [{ type: 'text', text }, ...calls] })
      const asked = { role: 'user', content: 'go', timestamp: 1 }
      const seen = [at(5, 'Done.', [call]), { role: 'toolResult', toolCallId: 't', timestamp: 6 }]
      const [late, answer] = held(
        reply({ messages: [asked, at(2, 'Done.'), ...(isKnown ? seen : [])] }),
      )
      const { get, emit, settle, contents } = await openStore({
        'session:switch': () => {
          get().handleSessionRuntime(runtime('b', { activity: 'working' }))
          emit({ type: 'message_end', message: seen[0] })
          return runtime('b', { activity: 'working' })
        },
        'session:get-messages': late,
      })
      await get().switchSession(sessionFile('b'))
      const run = { toolCallId: 't', toolName: 'bash' }
      const result = { content: [{ type: 'text', text: 'listed' }] }
      emit({ type: 'tool_execution_end', ...run, result }, { type: 'turn_end', message: seen[0] })
      await get().sendPrompt('and then?')
      answer()
      await settle()
      await eventually(() => expect(get().sessionLoading).toBe(false))
      emit({ type: 'message_end', message: at(7, 'More.') })
      expect(contents().filter((row) => row !== 'assistant: ')).toEqual([
        'user: go',
        'assistant: Done.',
        'assistant: Done.',
        isKnown ? 'toolResult: ' : 'toolResult: listed',
        'user: and then?',
        'assistant: More.',
      ])
      expect(get().messages.flatMap(({ toolCalls = [] }) => toolCalls)).toHaveLength(1)
      expect(get()).toMatchObject({ isStreaming: true, reattachedMidTurn: true })
    },
  )

  test('a tool that was running on the way back ends where the history has it', async () => {
    const call = { type: 'toolCall' as const, id: 't', name: 'bash', arguments: {} }
    const { get, emit } = await openStore({
      'session:switch': () => runtime('b', { activity: 'working' }),
      'session:get-messages': () => reply({ messages: [assistant('', { content: [call] })] }),
    })
    await get().switchSession(sessionFile('b'))
    expect(get()).toMatchObject({ isStreaming: true, reattachedMidTurn: true })
    await eventually(() => expect(get().messages[0]?.toolCalls?.[0]?.isExecuting).toBe(true))
    const run = { toolCallId: 't', toolName: 'bash' }
    emit({ type: 'tool_execution_update', ...run, partialResult: {} })
    expect(get().streamingToolCalls.size).toBe(0)
    const result = { content: [{ type: 'text', text: 'listed' }] }
    emit({ type: 'tool_execution_end', ...run, result }, { type: 'turn_end' })
    expect(get().messages).toMatchObject([
      { toolCalls: [{ id: 't', isExecuting: false }] },
      { role: 'toolResult', toolCallId: 't', content: 'listed' },
    ])
  })

  test('what steered a turn that the user left is seen when it is read on the way back', async () => {
    const asked = { role: 'user', content: 'go', timestamp: 1 }
    const [late, answer] = held(reply({ messages: [asked] }))
    const { get, emit, bridge, settle, contents } = await openStore({
      'session:switch': (path) =>
        runtime(path.replace(/^.*\/|\.jsonl$/g, ''), { activity: 'working' }),
    })
    emit({ type: 'agent_start' })
    await get().sendPrompt('and then?')
    emit({ type: 'queue_update', steering: ['and then?'], followUp: [] })
    await get().switchSession(sessionFile('b'))
    bridge.answers['session:get-messages'] = late
    await get().switchSession(sessionFile('a'))
    const message = { role: 'user', content: 'and then?', timestamp: Date.now() }
    emit({ type: 'queue_update', steering: [], followUp: [] }, { type: 'message_start', message })
    answer()
    await settle()
    await eventually(() => expect(contents()).toEqual(['user: go', 'user: and then?']))
  })
})

describe('history', () => {
  test('an unchanged one leaves the rows the very same', async () => {
    const messages = ['one', 'one', 'two'].map((content) => assistant(content))
    const { get } = await openStore({ 'session:get-messages': () => reply({ messages }) })
    await get().reloadActiveSession()
    const before = get().messages
    messages.push(assistant('three'))
    await get().reloadActiveSession()
    expect(get().messages).toHaveLength(4)
    for (const [index, message] of before.entries()) expect(get().messages[index]).toBe(message)
  })

  test('leaves what the page told last, and tells a refusal once', async () => {
    const { get, set, contents } = await openStore()
    set({ sessionRuntimes: { a: runtime('a', { promptRefusal: 'busy' }) } })
    get().addMessage({ id: '1', role: 'system', content: 'kept', timestamp: Date.now() })
    await get().reloadActiveSession()
    await get().reloadActiveSession()
    expect(contents()).toEqual(['assistant: history of a', 'system: kept', 'system: Error: busy'])
  })

  test('tells why a turn failed, once', async () => {
    const failed = {
      role: 'assistant',
      content: [],
      stopReason: 'error',
      errorMessage: 'no credit',
    }
    const stopped = { stopReason: 'aborted', errorMessage: 'Interrupted by user' }
    const messages = [
      { ...failed, timestamp: 1 },
      assistant('half', stopped),
      { ...failed, timestamp: 2 },
    ]
    const { get, emit, contents } = await openStore({
      'session:get-messages': () => reply({ messages }),
    })
    emit({ type: 'message_end', message: messages[2] })
    const shown = get().messages[0]!
    await get().reloadActiveSession()
    const all = ['system: Error: no credit', 'assistant: half', 'system: Error: no credit']
    expect(contents()).toEqual(all)
    await get().reloadActiveSession()
    expect(contents()).toEqual(all)
    expect(get().messages.filter(({ id }) => id === shown.id)).toHaveLength(1)
  })

  test.each(['before it is asked for', 'while it is on its way'])(
    'tells a failure once that came %s, after attempts that it lacks',
    async (when) => {
      const failed = (timestamp: number) => ({
        ...assistant('', { stopReason: 'error', errorMessage: 'overloaded' }),
        timestamp,
      })
      const [late, answer] = held(reply({ messages: [failed(3)] }))
      const { get, emit, contents } = await openStore({ 'session:get-messages': late })
      const fail = () => {
        for (const timestamp of [1, 2, 3]) {
          emit({ type: 'message_end', message: failed(timestamp) })
        }
      }
      if (when === 'before it is asked for') fail()
      const loaded = get().reloadActiveSession()
      if (when !== 'before it is asked for') fail()
      answer()
      await loaded
      expect(contents()).toEqual(['system: Error: overloaded'])
    },
  )

  test('stands beside what the page tells while it is on its way', async () => {
    const { get, bridge, contents } = await openStore()
    const loaded = get().reloadActiveSession()
    get().addMessage({ id: '1', role: 'system', content: 'told', timestamp: Date.now() })
    await loaded
    expect(contents()).toEqual(['assistant: history of a', 'system: told'])
    expect(bridge.callsTo('session:get-messages')).toHaveLength(1)
  })

  test('one cut short says so', async () => {
    const { get } = await openStore({
      'session:get-messages': () =>
        reply({ messages: [assistant('last')], truncatedFromStart: true, totalMessageCount: 400 }),
    })
    await get().reloadActiveSession()
    expect(get().messages[0]).toMatchObject({
      role: 'system',
      historyTruncation: { shown: 1, total: 400 },
    })
  })

  test('one whose beginning the agent has summed up says so, once', async () => {
    const { get, emit } = await openStore({
      'session:get-messages': () =>
        reply({ messages: [{ role: 'compactionSummary', summary: 'old' }, assistant('last')] }),
    })
    emit({ type: 'compaction_end', result: {} })
    expect(get().messages).toMatchObject([{ role: 'system' }])
    await get().reloadActiveSession()
    expect(get().messages).toMatchObject([
      { role: 'system', historyTruncation: {} },
      { role: 'assistant' },
    ])
  })

  test('a prompt sent while an empty one loads misses nothing of its turn', async () => {
    const [late, answer] = held(reply({ messages: [] }))
    const { get } = await openStore({ 'session:get-messages': late })
    const loaded = get().reloadActiveSession()
    await get().sendPrompt('new')
    answer()
    await loaded
    expect(get()).toMatchObject({ isStreaming: true, reattachedMidTurn: false })
  })

  test('stands above a prompt that was sent while it loaded, and comes anew once that is answered', async () => {
    const history = reply({ messages: [assistant('old')] })
    const [late, answer] = held(history)
    const { get, contents, emit, bridge } = await openStore({
      'session:get-messages': late,
    })
    const loaded = get().reloadActiveSession()
    await get().sendPrompt('new')
    answer()
    await loaded
    expect(contents()).toEqual(['assistant: old', 'user: new'])
    expect(get()).toMatchObject({ sessionLoading: false, reattachedMidTurn: true })
    bridge.answers['session:get-messages'] = () => history
    emit({ type: 'agent_start' }, { type: 'agent_end' })
    await eventually(() => expect(contents()).toEqual(['assistant: old']))
  })
})

test('a history whose agent ended before it was read comes from the next one', async () => {
  const { get, bridge, contents } = await openStore({ 'session:get-messages': () => null })
  await get().reloadActiveSession()
  get().handleSessionRuntime(runtime('a', { status: 'stopped', pid: null }))
  bridge.answers['session:get-messages'] = () => reply({ messages: [assistant('kept')] })
  get().handleSessionRuntime(runtime('a', { pid: 8 }))
  await eventually(() => expect(contents()).toEqual(['assistant: kept']))
})

test.each([
  ['main', { sessionPath: sessionFile('b') }],
  ['the agent itself', {}],
])('a chat never stored is listed under the next file, which %s names', async (_, told) => {
  const { get, set, bridge } = await openStore()
  set({ messages: [{ id: '1', role: 'user', content: '/tour', timestamp: 1 }] })
  await get().refreshSessionList()
  get().handleSessionRuntime(runtime('a', { status: 'stopped', pid: null }))
  bridge.answers['session:get-state'] = () => reply({ sessionFile: sessionFile('b') })
  get().handleSessionRuntime(runtime('a', told))
  await eventually(() => expect(get().sessionList).toMatchObject([{ path: sessionFile('b') }]))
})

test('a session is shown where it is open, or was last, though another workspace has its folder', async () => {
  const task = { ...WORKSPACE, id: 'w2', sessions: [sessionFile('c')] }
  const { get, set, bridge } = await openStore({
    'workspace:list': () => [WORKSPACE, task],
    'workspace:set-active': (id) => (id === task.id ? task : WORKSPACE),
  })
  set({ workspaces: [{ ...task, sessions: [] }, WORKSPACE] })
  await get().refreshSessionList()
  expect(get().workspaces).toEqual([task, WORKSPACE])
  get().handleSessionRuntime(runtime('b', { workspaceId: task.id, active: false }))
  const session = { path: sessionFile('b'), projectPath: task.path }
  expect(await get().openSessionItem(session)).toBe(true)
  expect(bridge.callsTo('workspace:set-active')).toEqual([[task.id]])
  expect(get()).toMatchObject({ activeWorkspace: task, activeSessionRuntimeId: 'b' })

  set({ activeWorkspace: WORKSPACE })
  await get().openSessionItem({ ...session, path: sessionFile('c') })
  expect(get().activeWorkspace).toEqual(task)

  await get().openSessionItem({ ...session, path: sessionFile('d') })
  expect(get().activeWorkspace).toEqual(WORKSPACE)
})

test('a history is shown also where no agent starts', async () => {
  const { get, contents } = await openStore()
  get().handleSessionRuntime(runtime('a', { status: 'starting' }))
  get().handleSessionRuntime(runtime('a', { status: 'error', pid: null }))
  await eventually(() => expect(contents()).toEqual(['assistant: history of a']))
  expect(get()).toMatchObject({ vellStatus: 'error', sessionLoading: false })
})

test('a session that failed to start loads while it is tried again', async () => {
  const failed = runtime('b', { status: 'error', pid: null })
  const { get, settle, contents } = await openStore({
    'session:switch': () => {
      get().handleSessionRuntime(failed)
      return failed
    },
    'session:get-messages': () => null,
  })
  get().handleSessionRuntime({ ...failed, active: false })
  await get().switchSession(sessionFile('b'))
  get().handleSessionRuntime({ ...failed, status: 'starting' })
  await settle()
  expect(contents()).toEqual([])
  expect(get().sessionLoading).toBe(true)
})

test('statistics of a session that was left are dropped', async () => {
  const [late, answer] = held(reply({ totalMessages: 99 }))
  const { get, set, settle } = await openStore({
    'session:get-stats': late,
  })
  const refreshed = get().refreshSessionStats()
  set({ activeSessionRuntimeId: 'b' })
  answer()
  await refreshed
  await settle()
  expect(get().sessionStats).toBeNull()
})

describe('the session list', () => {
  test('many wishes for it while one is answered give one more', async () => {
    const [late, answer] = held([])
    const { get, bridge, settle } = await openStore({
      'session:list': late,
    })
    const refreshed = Promise.all(Array.from({ length: 5 }, () => get().refreshSessionList()))
    answer()
    await settle()
    answer()
    await refreshed
    expect(bridge.callsTo('session:list')).toHaveLength(2)
  })

  test('begins with the shown session until that is listed', async () => {
    const { get, bridge } = await openStore()
    await get().sendPrompt('first words')
    await get().refreshSessionList()
    expect(get().sessionList).toMatchObject([
      { sessionId: 'a', vellSessionId: 'id-a', preview: 'first words', projectName: 'project' },
    ])
    const listed = { ...get().sessionList[0]!, name: 'listed' }
    bridge.answers['session:list'] = () => [listed]
    await get().refreshSessionList()
    expect(get().sessionList).toEqual([listed])
  })
})

describe('starting the agent', () => {
  test('two starts that wait for the same last session start one agent', async () => {
    let resume = (_file: string | null) => {}
    const { get, set, bridge } = await openStore({
      'session:resume-target': () =>
        new Promise((resolve) => {
          resume = resolve
        }),
      'vell:start': () => RUNNING,
      'permission-rules:workspace-status': () => ({ hasWorkspaceRules: false }) as never,
    })
    set({ vellStatus: 'stopped' })
    const opened = get().openLastSession()
    const starts = Promise.all([get().startVell(), get().startVell({ model: 'm' })])
    resume(null)
    expect(await opened).toBe(false)
    await starts
    expect(bridge.callsTo('vell:start')).toEqual([[{ continueSession: false }]])
    expect(get().vellStatus).toBe('running')
  })

  test('none starts when the last session brought one, which opens behind the current view', async () => {
    const { get, set, bridge } = await openStore({
      'session:resume-target': () => sessionFile('b'),
    })
    set({ vellStatus: 'stopped', sessionState: null, currentView: 'home' })
    const opened = get().openLastSession()
    await get().startVell()
    expect(await opened).toBe(true)
    expect(bridge.callsTo('vell:start')).toEqual([])
    expect(get()).toMatchObject({ activeSessionRuntimeId: 'b', currentView: 'home' })
  })

  test('none starts on the way to another workspace, where main would start it', async () => {
    const [resumed, answer] = held<string | null>(null)
    const { get, set, bridge } = await openStore({ 'session:resume-target': resumed })
    set({ vellStatus: 'stopped' })
    void get().openLastSession()
    const started = get().startVell()
    set({ awaitedWorkspaceId: 'w2' })
    answer()
    await started
    expect(bridge.callsTo('vell:start')).toEqual([])
  })

  test('a late answer changes nothing in another workspace', async () => {
    const [late, answer] = held({ ...RUNNING, pid: 99 })
    const { get, set, bridge } = await openStore({
      'vell:start': late,
    })
    set({ vellStatus: 'stopped', vellPid: null })
    const started = get().startVell()
    await eventually(() => expect(bridge.callsTo('vell:start')).toHaveLength(1))
    set({ activeWorkspace: { ...WORKSPACE, id: 'w2' } })
    answer()
    await started
    expect(get()).toMatchObject({ vellStatus: 'stopped', vellPid: null })
  })
})

describe('session tabs', () => {
  test('closing the last one leaves an idle chat that starts no agent', async () => {
    const { get, set, bridge } = await openStore({
      'session:close-runtime': () => ({ replacementSessionPath: null }) as never,
    })
    set({
      extensionUiRequest: { type: 'extension_ui_request', id: 'q', method: 'confirm' } as never,
    })
    await get().closeSessionTab('a')
    expect(get()).toMatchObject({ sessionRuntimes: {}, vellStatus: 'stopped', messages: [] })
    expect(get().extensionUiRequest).toBeNull()
    get().ensureNewSessionStarted()
    expect(bridge.callsTo('vell:start')).toEqual([])
  })

  test('a working one is closed only when the user says so', async () => {
    const { get, bridge } = await openStore()
    get().handleSessionRuntime(runtime('a', { activity: 'working' }))
    const closed = get().closeSessionTab('a')
    expect(get().confirmRequest).toMatchObject({ danger: true })
    get().resolveConfirm(false)
    await closed
    expect(bridge.callsTo('session:close-runtime')).toEqual([])
  })

  test('a background one changes nothing but its own record', async () => {
    const { get } = await openStore()
    const { vellStatus, isStreaming } = get()
    get().handleSessionRuntime(
      runtime('b', { active: false, status: 'error', activity: 'working' }),
    )
    expect(get()).toMatchObject({ vellStatus, isStreaming, activeSessionRuntimeId: 'a' })
  })

  test('one that was starting loads its history once', async () => {
    const { get, bridge, settle } = await openStore({
      'session:switch': () => runtime('b', { status: 'starting', sessionPath: null }),
      'session:get-state': () => reply({ sessionFile: sessionFile('b') }),
    })
    await get().switchSession(sessionFile('b'))
    expect(get().sessionLoading).toBe(true)
    get().handleSessionRuntime(runtime('b'))
    await settle()
    get().handleSessionRuntime(runtime('b', { activity: 'completed' }))
    await eventually(() => expect(get().sessionLoading).toBe(false))
    expect(bridge.callsTo('session:get-messages')).toHaveLength(1)
  })
})

describe('what main takes its time for leaves alone where the user went meanwhile', () => {
  test('closing the last tab', async () => {
    const [late, finish] = held({ replacementSessionPath: null } as never)
    const { get, contents } = await openStore({
      'session:close-runtime': late,
      'session:new': () => runtime('new', { sessionPath: null }),
    })
    const closed = get().closeSessionTab('a')
    get().handleSessionRuntime(runtime('a', { closed: true, active: false }))
    await get().createNewSession()
    await get().sendPrompt('go')
    finish()
    await closed
    expect(contents()).toEqual(['user: go'])
    expect(get().activeSessionRuntimeId).toBe('new')
  })

  test('asking where it can be forked', async () => {
    const [late, finish] = held([{ entryId: 'of-a', text: 'one' }])
    const { get, bridge } = await openStore({ 'session:get-fork-messages': late })
    const asked = get().loadForkMessages()
    await get().switchSession(sessionFile('b'))
    bridge.answers['session:get-fork-messages'] = () => [{ entryId: 'of-b', text: 'two' }]
    await get().loadForkMessages()
    finish()
    await asked
    expect(get().forkMessages).toEqual([{ entryId: 'of-b', text: 'two' }])
  })

  test('forking for an edited prompt, which then waits as a draft', async () => {
    const [late, finish] = held(reply({}))
    const { get, set, bridge } = await openStore({
      'session:get-fork-messages': () => [{ entryId: 'e1', text: 'one' }],
      'session:fork': late,
    })
    set({ messages: [{ id: 'm1', role: 'user', content: 'one', timestamp: 1 }] })
    const resent = get().editAndResend('m1', 'better')
    await eventually(() => expect(bridge.callsTo('session:fork')).toHaveLength(1))
    await get().switchSession(sessionFile('b'))
    finish()
    expect(await resent).toBe(false)
    expect(bridge.callsTo('session:set-name')).toEqual([])
    expect(bridge.callsTo('vell:prompt')).toEqual([])
    expect(get().takeReturnedDraft('w1')?.text).toBe('better')
  })

  test('stopping a turn', async () => {
    const [late, finish] = held(reply({}))
    const { get, set } = await openStore({
      'vell:abort': late,
      'session:switch': () => runtime('b', { activity: 'working' }),
    })
    set({ isStreaming: true })
    const stopped = get().abort()
    await get().switchSession(sessionFile('b'))
    finish()
    await stopped
    expect(get().isStreaming).toBe(true)
  })
})

test('a session begun during a turn shows nothing of that, from the moment main tells of it', async () => {
  const begun = runtime('new', { sessionPath: null, status: 'stopped' })
  const [late, answer] = held(begun)
  const { get, set, emit, contents } = await openStore({ 'session:new': late })
  set({ isStreaming: true })
  emit({
    type: 'message_update',
    assistantMessageEvent: { type: 'text_delta', delta: 'Half an answer' },
  } as never)
  const created = get().createNewSession()
  get().handleSessionRuntime(runtime('a', { active: false, activity: 'working' }))
  get().handleSessionRuntime(begun)
  expect(contents()).toEqual([])
  expect(get().isStreaming).toBe(false)
  answer()
  await created
  expect(get().activeSessionRuntimeId).toBe('new')
})

test('a session that could not be made leaves the shown one loading', async () => {
  const [late, answer] = held(reply({ messages: [assistant('old')] }))
  const { get, bridge, contents } = await openStore({
    'session:get-messages': late,
    'session:new': () => {
      throw new Error('no room')
    },
  })
  void get().reloadActiveSession()
  await get().createNewSession()
  await eventually(() => expect(bridge.callsTo('session:get-messages')).toHaveLength(2))
  answer()
  await eventually(() =>
    expect(contents()).toEqual(['assistant: old', 'system: New session error: no room']),
  )
  expect(get().sessionLoading).toBe(false)
})

test('the session after a deleted one is shown, also in the middle of its turn', async () => {
  const working = runtime('b', { activity: 'working' })
  const { get, set, contents } = await openStore({
    'session:delete': () => {
      get().handleSessionRuntime(runtime('a', { closed: true, active: false }))
      get().handleSessionRuntime(working)
      return { ok: true, method: 'trash', replacementSessionPath: sessionFile('b') }
    },
    'session:switch': () => working,
    'session:get-messages': () => reply({ messages: [assistant('history of b')] }),
  })
  set({ messages: [{ id: '1', role: 'user', content: 'deleted', timestamp: 1 }] })
  await get().deleteSession({ path: sessionFile('a'), sessionId: 'a' })
  await eventually(() => expect(contents()).toEqual(['assistant: history of b']))
})

test.each([
  ['cannot', () => ({ ok: false, method: 'unlink', error: 'locked' }) as never],
  [
    'could not',
    () => {
      throw new Error('no room')
    },
  ],
])('a shown session that %s be deleted is open again, behind the list', async (_, fail) => {
  const { get, set, bridge } = await openStore({
    'session:delete': () => {
      get().handleSessionRuntime(runtime('a', { closed: true, active: false }))
      return fail()
    },
  })
  set({
    currentView: 'sessions',
    messages: [{ id: '1', role: 'user', content: 'x', timestamp: 1 }],
  })
  expect(await get().deleteSession({ path: sessionFile('a'), sessionId: 'a' })).toMatchObject({
    ok: false,
  })
  expect(bridge.callsTo('session:switch')).toEqual([[sessionFile('a'), '/project']])
  expect(get()).toMatchObject({ activeSessionRuntimeId: 'a', currentView: 'sessions' })
})

test('what was agreed to for one session is not done to the next', async () => {
  const { get, set, bridge } = await openStore()
  for (const change of [() => get().forkFrom('e1'), () => get().cloneBranch()]) {
    set({ isStreaming: true })
    const changed = change()
    await get().switchSession(sessionFile(get().activeSessionRuntimeId === 'a' ? 'b' : 'a'))
    get().resolveConfirm(true)
    await changed
  }
  expect(bridge.callsTo('session:fork')).toEqual([])
  expect(bridge.callsTo('session:clone')).toEqual([])
})

test('a double click copies a session once, and holds up no copy of the next one', async () => {
  const [late, finish] = held(reply({}))
  const { get, bridge, settle } = await openStore({ 'session:clone': late })
  void get().cloneBranch()
  void get().cloneBranch()
  await settle()
  expect(bridge.callsTo('session:clone')).toHaveLength(1)
  await get().switchSession(sessionFile('b'))
  void get().cloneBranch()
  await settle()
  expect(bridge.callsTo('session:clone')).toHaveLength(2)
  finish()
})

test('an edited prompt goes on from a named fork, once and without the old failure', async () => {
  const { get, set, bridge, contents } = await openStore({
    'session:get-fork-messages': () => [
      { entryId: 'e0', text: 'the first of more than 24 letters' },
      { entryId: 'e1', text: 'a question' },
    ],
    'session:fork': () => reply({}),
    'session:set-name': () => reply({}),
    'session:get-messages': () => reply({ messages: [] }),
  })
  const content = 'a question'
  const image = { kind: 'image' as const, name: 'a.png', mimeType: 'image/png', data: 'AAAA' }
  set({
    messages: [
      {
        id: 'm1',
        role: 'user',
        content,
        timestamp: 1,
        attachments: [image, { ...image, data: '' }],
      },
      { id: 'm2', role: 'system', content: 'Error: no credit', timestamp: 2 },
    ],
  })
  const resend = () => get().editAndResend('m1', 'better')
  expect(await Promise.all([resend(), resend()])).toEqual([true, true])
  expect(contents()).toEqual([
    expect.stringMatching(/^system: Images .* are not sent again/),
    'user: better',
  ])
  expect(bridge.callsTo('session:fork')).toEqual([['e1']])
  expect(bridge.callsTo('session:set-name')).toEqual([['the first of more than 2… (edited)']])
  expect(bridge.callsTo('vell:prompt')).toEqual([
    ['better', { images: [{ type: 'image', mimeType: 'image/png', data: 'AAAA' }] }],
  ])
})

test('a branch that the agent refuses is told as a failure, with no note of success', async () => {
  const { get, set, bridge, contents } = await openStore({
    'session:get-fork-messages': () => [{ entryId: 'e1', text: 'a question' }],
    'session:fork': () => ({ ...reply({}), success: false, error: 'Disk full' }),
  })
  set({ messages: [{ id: 'm1', role: 'user', content: 'a question', timestamp: 1 }] })
  await Promise.all([get().branchFrom('m1'), get().branchFrom('m1')])
  expect(bridge.callsTo('session:fork')).toEqual([['e1']])
  expect(contents()).toEqual([
    'user: a question',
    'system: Could not branch from this message: Disk full',
  ])
})

test('a prompt of which the page shows the beginning is edited and sent again whole, or not at all', async () => {
  const full = `${'x'.repeat(30)} the end`
  let points = [{ entryId: 'e1', text: full }]
  const { get, set, bridge, contents } = await openStore({
    'session:get-fork-messages': () => points,
    'session:fork': () => reply({}),
    'session:set-name': () => reply({}),
    'session:get-messages': () => reply({ messages: [] }),
  })
  const content = shortenText(full, 30)
  set({ messages: [{ id: 'm1', role: 'user', content, timestamp: 1 }] })
  await retryPrompt(get, 'm1')
  expect(bridge.callsTo('vell:prompt').map(([text]) => text)).toEqual([full])

  set({ messages: [{ id: 'm1', role: 'user', content, timestamp: 1 }], isStreaming: false })
  expect(await wholePrompt(get, get().messages[0]!)).toBe(full)
  expect(await get().editAndResend('m1', 'better')).toBe(true)
  expect(bridge.callsTo('session:fork')).toEqual([['e1']])

  points = []
  set({ messages: [{ id: 'm1', role: 'user', content, timestamp: 1 }] })
  await retryPrompt(get, 'm1')
  expect(bridge.callsTo('vell:prompt')).toHaveLength(2)
  expect(contents().at(-1)).toContain('does not contain this message')
})

describe('a task that was launched', () => {
  const task = (workspaceId: string, isolated: boolean) => ({
    workspaceId,
    prompt: 'go',
    isolated,
    onFailure: vi.fn(),
  })

  test('is shown once its agent runs, also when that has no file yet', async () => {
    const begun = runtime('new', { sessionPath: null, status: 'starting' })
    const { get, contents } = await openStore({ 'session:launch-task': () => begun })
    expect(await get().launchTask(task('w1', false))).toBe(true)
    expect(get().sessionLoading).toBe(true)
    get().handleSessionRuntime({ ...begun, status: 'running', activity: 'working' })
    await eventually(() => expect(get().sessionLoading).toBe(false))
    expect(contents()).toHaveLength(1)
  })

  test('leaves nothing loading when its worktree cannot be shown', async () => {
    const place = (id: string) => ({ ...WORKSPACE, id, path: `/${id}` })
    const { get, set } = await openStore({
      'workspace:create-tab': () => place('tree'),
      'workspace:list': () => [WORKSPACE, place('w2'), place('tree')],
      'workspace:get-active': () => place('w2'),
      'workspace:set-active': (id) => {
        if (id === 'tree') throw new Error('gone')
        return place(id)
      },
    })
    set({ workspaces: [WORKSPACE, place('w2')] })
    const launch = task('w2', true)
    expect(await get().launchTask(launch)).toBe(false)
    expect(get()).toMatchObject({ activeWorkspace: { id: 'w2' }, sessionLoading: false })
    expect(launch.onFailure.mock.calls).toEqual([[expect.stringContaining('gone')]])
  })

  test('makes no worktree when the user keeps unsaved edits', async () => {
    const { get, set, bridge } = await openStore()
    set({ editorDirty: true })
    const launched = get().launchTask(task('w1', true))
    get().resolveConfirm(false)
    expect(await launched).toBe(false)
    expect(bridge.callsTo('workspace:create-tab')).toEqual([])
  })

  test('goes to its own worktree and counts as launched, wherever the user has gone meanwhile', async () => {
    const place = (id: string) => ({ ...WORKSPACE, id, path: `/${id}` })
    const [createTab, created] = held(place('tree'))
    const [launchTask, begun] = held(runtime('new', { workspaceId: 'tree' }))
    const { get, bridge, settle } = await openStore({
      'workspace:create-tab': createTab,
      'workspace:set-active': place,
      'session:launch-task': launchTask,
    })
    const launched = get().launchTask(task('w1', true))
    for (const goOn of [created, begun]) {
      await settle()
      await get().activateWorkspace('other', { awaitingSession: true })
      goOn()
    }
    expect(await launched).toBe(true)
    expect(bridge.callsTo('workspace:create-tab')).toMatchObject([[{ sourceWorkspaceId: 'w1' }]])
    expect(bridge.callsTo('session:launch-task')).toEqual([[{ workspaceId: 'tree', prompt: 'go' }]])
    expect(get().activeWorkspace?.id).toBe('other')
  })
})

test('a prompt in plan mode is read back without what was said around it', async () => {
  const asked = { role: 'user', content: buildPlanningPrompt('tidy up') }
  const { get, contents } = await openStore({
    'session:get-messages': () => reply({ messages: [asked] }),
  })
  await get().reloadActiveSession()
  expect(contents()).toEqual(['user: tidy up'])
})

test('the commands of whichever agent comes into view are loaded', async () => {
  const { get, bridge } = await openStore({
    'commands:list': () => [{ name: `of-${bridge.callsTo('session:switch').length}` }] as never,
  })
  await get().switchSession(sessionFile('b'))
  await eventually(() => expect(get().commands).toMatchObject([{ name: 'of-1' }]))
})

test('the model shown is that of the agent, also once main has started it again', async () => {
  const { get, set } = await openStore()
  await get().switchSession(sessionFile('a'))
  await eventually(() => expect(get().sessionLoading).toBe(false))
  const model = { provider: 'p', id: 'of the agent before' }
  set({ sessionState: { ...get().sessionState, model } })
  get().handleSessionRuntime(runtime('a', { status: 'starting' }))
  get().handleSessionRuntime(runtime('a'))
  await eventually(() => expect(get().sessionState?.model).not.toEqual(model))
})
