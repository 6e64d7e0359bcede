import { describe, expect, test } from 'vitest'
import type { AgentEvent } from '../../../shared/types/agent'
import { eventually } from '../../../test/eventually'
import { assistant, held, openStore, reply, runtime, sessionFile } from '../testing'

const text = (delta: string, offset?: number): AgentEvent => ({
  type: 'message_update',
  assistantMessageEvent: { type: 'text_delta', delta, offset },
})
const end = (message: object): AgentEvent => ({ type: 'message_end', message })
const START = { type: 'agent_start' }
const END = { type: 'agent_end' }

describe('streamed text', () => {
  test.each([
    ['in order', [text('Hel', 0), text('lo', 3)], 'Hello'],
    ['twice', [text('Hel', 0), text('lo', 3), text('lo', 3)], 'Hello'],
    ['overlapping', [text('Help', 0), text('lo', 3)], 'Hello'],
    ['without offsets', [text('Hel'), text('lo')], 'Hello'],
  ])('arriving %s is put together once', async (_how, events, expected) => {
    const { emit, get } = await openStore()
    emit(START, ...events)
    expect(get().streamingContent).toBe(expected)
  })

  test('that was missed is fetched once, and nothing that arrives meanwhile is lost', async () => {
    let answer = (_text: { content: string; thinking: string }) => {}
    const { emit, get, bridge, settle } = await openStore({
      'session:get-streaming-text': () =>
        new Promise((resolve) => {
          answer = resolve
        }),
    })
    emit(START, text('llo', 2), text(' you', 5))
    expect(get().streamingContent).toBe('')
    answer({ content: 'Hello', thinking: '' })
    await settle()
    expect(get().streamingContent).toBe('Hello you')
    expect(bridge.callsTo('session:get-streaming-text')).toHaveLength(1)
  })

  test('that is fetched too late leaves the next answer alone', async () => {
    let answer = (_text: { content: string; thinking: string }) => {}
    const { emit, get, settle } = await openStore({
      'session:get-streaming-text': () =>
        new Promise((resolve) => {
          answer = resolve
        }),
    })
    emit(START, text('llo', 2), end(assistant('Hello')), text('N', 0))
    answer({ content: 'Hello', thinking: '' })
    await settle()
    expect(get().streamingContent).toBe('N')
  })
})

test('a turn with tools becomes its answer, its calls and their results', async () => {
  const { emit, get } = await openStore()
  const call = { type: 'toolCall', id: 't1', name: 'read', arguments: { path: 'a' } }
  const update = (assistantMessageEvent: object) => ({
    type: 'message_update',
    assistantMessageEvent,
  })
  emit(
    START,
    text('Looking.', 0),
    update({ type: 'toolcall_start', toolCall: { id: 't1', name: 'read' } }),
    update({ type: 'toolcall_delta', toolCall: { id: 't1' }, delta: '{"pa' }),
  )
  expect(get().streamingToolCalls.get('t1')).toMatchObject({ args: '{"pa', isExecuting: true })

  const message = assistant('', { content: [{ type: 'text', text: 'Looking.' }, call as never] })
  emit(end(message))
  expect(get().messages).toMatchObject([{ role: 'assistant', content: 'Looking.' }])
  expect(get().messages[0]).not.toHaveProperty('toolCalls')
  expect(get().streamingToolCalls.get('t1')).toMatchObject({ args: '{"path":"a"}' })

  emit(
    { type: 'tool_execution_start', toolCallId: 't1', toolName: 'read', args: { path: 'a' } },
    {
      type: 'tool_execution_end',
      toolCallId: 't1',
      toolName: 'read',
      result: { content: [{ type: 'text', text: 'content' }] },
      isError: false,
    },
    { type: 'turn_end', message },
    END,
  )
  expect(get().messages.slice(1)).toMatchObject([
    {
      role: 'assistant',
      toolCalls: [{ id: 't1', result: 'content', isError: false, isExecuting: false }],
    },
    { id: 't1-result', role: 'toolResult', content: 'content', toolName: 'read' },
  ])
  expect(get()).toMatchObject({ isStreaming: false, streamingContent: '' })
  expect(get().streamingToolCalls.size).toBe(0)
  const closed = get().timelineEvents.filter(({ status }) => status === 'running')
  expect(closed).toEqual([])
})

test('a tool whose agent stopped no longer runs in a turn joined midway', async () => {
  const { emit, get, set } = await openStore()
  const toolCalls = [{ id: 't', name: 'write', arguments: '{}', isExecuting: true }]
  set({
    isStreaming: true,
    reattachedMidTurn: true,
    messages: [{ id: 'm', role: 'assistant', content: '', timestamp: 1, toolCalls }],
  })
  emit(
    { type: 'tool_execution_start', toolCallId: 't', toolName: 'write' },
    { type: 'status_change', status: 'stopped', pid: null, error: null },
  )
  expect(get().timelineEvents).toMatchObject([{ status: 'error' }])
  expect(get().messages[0]?.toolCalls?.[0]?.isExecuting).toBe(false)
})

test.each([
  ['an error', { stopReason: 'error', errorMessage: 'no credit' }, ['system: Error: no credit']],
  ['an error without a text', { stopReason: 'error' }, ['system: Error: Unknown error']],
  [
    "the user's stop",
    { stopReason: 'aborted', errorMessage: 'Interrupted by user' },
    ['assistant: '],
  ],
  [
    'a stop with a reason',
    { stopReason: 'aborted', errorMessage: 'limit reached' },
    ['assistant: ', 'system: Error: limit reached'],
  ],
])('an answer ended by %s', async (_what, changes, expected) => {
  const { emit, contents } = await openStore()
  emit(START, end(assistant('', changes)))
  expect(contents()).toEqual(expected)
})

test.each([
  [{ aborted: true }, 'Compaction aborted.', 'error'],
  [{ errorMessage: 'too short' }, 'Error: too short', 'error'],
  [{ result: { summary: 'short' } }, 'Context compacted.', 'success'],
  [{}, 'Compacting context (manual)...', 'success'],
])('a compaction that ends with %j is told as it went', async (outcome, told, status) => {
  const { emit, get, set, settle } = await openStore()
  set({ sessionState: { isCompacting: true }, sessionStats: { cost: -1 } })
  emit({ type: 'compaction_start', reason: 'manual' }, { type: 'compaction_end', ...outcome })
  await settle()
  expect(get().sessionState?.isCompacting).toBeFalsy()
  expect(get().sessionStats?.cost).not.toBe(-1)
  expect(get().messages.at(-1)?.content).toBe(told)
  expect(get().timelineEvents.map((entry) => entry.status)).toEqual([status, status])
})

test('a prompt of this page shows once, one from elsewhere when the agent reports it', async () => {
  const { emit, get, contents } = await openStore()
  const echo = (content: string) => ({ type: 'message_start', message: { role: 'user', content } })
  await get().sendPrompt('mine')
  emit(START, echo('mine'), echo('theirs'))
  expect(contents()).toEqual(['user: mine', 'user: theirs'])
})

test('a turn joined midway has its history loaded when it ends', async () => {
  const { emit, get, contents, settle } = await openStore()
  emit(text('lo', 0))
  expect(get()).toMatchObject({ isStreaming: true, reattachedMidTurn: true })
  emit(end(assistant('lo')), END)
  await eventually(() => expect(contents()).toEqual(['assistant: history of a']))
  await settle()
  expect(get().isStreaming).toBe(false)
})

test('a crash keeps what was streamed and sends nothing that is queued', async () => {
  const { emit, get, contents, bridge } = await openStore()
  emit(START, text('half', 0))
  get().queuePrompt('w1', 'next', [])
  emit({ type: 'status_change', status: 'error', pid: null, error: 'boom', engine: 'vell' })
  expect(contents()).toEqual(['assistant: half'])
  expect(get()).toMatchObject({ isStreaming: false, vellStatus: 'error', vellError: 'boom' })
  expect(bridge.callsTo('vell:prompt')).toEqual([])
})

test('an agent that dies in mid-turn leaves its words and says so, one told to stop does not', async () => {
  const { emit, get, contents } = await openStore()
  const record = (changes: object) => get().handleSessionRuntime(runtime('a', changes))
  const stopped = { status: 'stopped', pid: null } as const
  record({ activity: 'working' })
  emit(START, text('half', 0))
  emit({ type: 'status_change', ...stopped, error: null })
  record({ ...stopped, activity: 'working' })
  expect(get().isStreaming).toBe(false)
  record({ ...stopped, activity: 'failed' })
  record({ ...stopped, activity: 'failed' })
  expect(contents()).toEqual(['assistant: half', 'system: Error: Vell process exited'])

  record({ activity: 'working' })
  record({ activity: null })
  record({ ...stopped, activity: null })
  expect(contents()).toHaveLength(2)
})

test('an agent that dies before it wrote its session leaves what the chat shows', async () => {
  const { get, contents, settle } = await openStore()
  const record = (changes: object) => get().handleSessionRuntime(runtime('a', changes))
  void get().sendPrompt('first')
  await settle()
  record({ status: 'stopped', pid: null, activity: 'failed' })
  const told = ['user: first', 'system: Error: Vell process exited']
  expect(contents()).toEqual(told)

  record({ pid: 8 })
  record({ pid: 8, sessionPath: sessionFile('fresh') })
  await settle()
  expect(contents()).toEqual(told)
})

test('an agent that dies before it told the history leaves no silent, empty chat', async () => {
  const [unanswered] = held(null)
  const { get, contents, settle } = await openStore({ 'session:get-messages': unanswered })
  const record = (changes: object) => get().handleSessionRuntime(runtime('a', changes))
  record({ activity: null })
  void get().reloadActiveSession()
  await settle()
  record({ status: 'stopped', pid: null, activity: 'failed' })
  expect(contents()).toEqual(['system: Error: Vell process exited'])
})

test('what an agent still says after its turn holds nothing up', async () => {
  const { emit, get, contents, settle } = await openStore({
    'session:get-state': () => reply({ isStreaming: false }),
  })
  get().handleSessionRuntime(runtime('a', { activity: 'completed' }))
  emit(START, end(assistant('done')), END, text('late', 0))
  expect(get().isStreaming).toBe(true)
  await settle()
  expect(get().isStreaming).toBe(false)
  expect(contents()).toEqual(['assistant: done', 'assistant: late'])
})

test("an extension's dialogs, notices and status lines", async () => {
  const { emit, get } = await openStore()
  const request = (fields: object) => ({ type: 'extension_ui_request', ...fields })
  emit(
    request({ id: '1', method: 'select', title: {}, options: [{}, 'red', 3] }),
    request({ id: '2', method: 'notify' }),
    request({ id: '3', method: 'setStatus', statusText: 'busy' }),
    request({ id: '4', method: 'cancel', targetId: 'other' }),
    request({ id: '5', method: 'constructor' }),
    { type: 'constructor' },
  )
  expect(get()).toMatchObject({
    extensionUiRequest: { id: '1', title: undefined, options: ['red', '3'] },
    extensionNotify: { id: '2' },
    extensionStatuses: { default: 'busy' },
  })
  const statuses = get().extensionStatuses
  emit(request({ id: '6', method: 'setStatus', statusKey: 'unknown' }))
  expect(get().extensionStatuses).toBe(statuses)
  emit(request({ id: '7', method: 'cancel', targetId: '1' }))
  expect(get().extensionUiRequest).toBeNull()
})

test('a new name reaches the session and its row', async () => {
  const { emit, get, set } = await openStore()
  const row = { path: sessionFile('a'), name: 'old' } as never
  set({ sessionList: [row] })
  emit({ type: 'session_info_changed', name: ' new ' })
  expect(get().sessionState?.sessionName).toBe('new')
  expect(get().sessionList[0]?.name).toBe('new')
  emit({ type: 'session_info_update', name: '  ' })
  expect(get().sessionState?.sessionName).toBeNull()
})

test("a late outcome of a prompt doesn't end the turn it started", async () => {
  const { emit, get, set } = await openStore({ 'session:get-state': () => reply({}) })
  set({ vellEngine: 'qor' })
  await get().sendPrompt('/status')
  emit({ type: 'prompt_result', status: 'ok' })
  expect(get().isStreaming).toBe(false)
  await get().sendPrompt('work')
  emit(START, { type: 'prompt_result', status: 'error', error: { message: 'late' } })
  expect(get().isStreaming).toBe(true)
})

test('an automatic retry that works out lets the queue go on, save after a stop', async () => {
  const { emit, get, bridge, settle } = await openStore({ 'vell:abort': () => reply({}) })
  const failed = [START, end(assistant('', { stopReason: 'error', errorMessage: 'busy' })), END]
  const retried = [
    { type: 'auto_retry_start', attempt: 1, maxAttempts: 3 },
    START,
    end(assistant('done')),
    { type: 'auto_retry_end', success: true },
  ]
  get().queuePrompt('w1', 'next', [])
  emit(...failed)
  expect(get().sendQueues.w1).toMatchObject([{ heldAfter: 'failure' }])
  emit(...retried)
  await get().abort()
  emit(END)
  emit(...failed, ...retried, END)
  await settle()
  expect(bridge.callsTo('vell:prompt')).toEqual([])

  await get().sendPrompt('typed')
  emit(...failed)
  get().queuePrompt('w1', 'last', [])
  emit(...retried, END)
  await settle()
  expect(bridge.callsTo('vell:prompt').map(([text]) => text)).toEqual(['typed', 'next'])
})

test('between two attempts the turn goes on, and its queue waits for the end', async () => {
  const { emit, get, bridge, settle } = await openStore()
  const failed = [START, end(assistant('', { stopReason: 'error', errorMessage: 'busy' })), END]
  const turn = () => ({ isStreaming: get().isStreaming, held: get().sendQueues.w1?.[0]?.heldAfter })
  get().queuePrompt('w1', 'next', [])
  emit(...failed)
  expect(turn()).toEqual({ isStreaming: false, held: 'failure' })
  emit({ type: 'auto_retry_start', attempt: 1, maxAttempts: 3 })
  expect(turn()).toEqual({ isStreaming: true, held: null })
  emit({ type: 'auto_retry_end', success: false })
  expect(turn()).toEqual({ isStreaming: false, held: 'failure' })
  await settle()
  expect(bridge.callsTo('vell:prompt')).toEqual([])
})

test('a flood of tool calls leaves the newest ones on screen', async () => {
  const { emit, get } = await openStore()
  const calls = Array.from({ length: 1500 }, (_, n) => ({
    type: 'tool_execution_start',
    toolCallId: `call-${n}`,
    toolName: 'bash',
  }))
  emit(START, ...calls)
  const shown = [...get().streamingToolCalls.keys()]
  expect(shown).toHaveLength(1000)
  expect(shown.at(-1)).toBe('call-1499')
})
