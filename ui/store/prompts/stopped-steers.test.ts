import { expect, test, vi } from 'vitest'
import { eventually } from '../../../test/eventually'
import { held, openStore, reply, runtime, sessionFile } from '../testing'

const queue = (...steering: string[]) => ({ type: 'queue_update', steering, followUp: [] })

test('what the stopped agent has not read comes back into the composer', async () => {
  const { get, set, emit, contents } = await openStore({
    'vell:abort': () => {
      emit(queue())
      return reply({})
    },
  })
  set({ isStreaming: true })
  await get().sendPrompt('read')
  await get().sendPrompt('unread')
  emit(queue('read', 'unread'))
  emit({ type: 'message_start', message: { role: 'user', content: 'read' } }, queue('unread'))
  // The agent has not told yet that it got this one.
  const late = get().sendPrompt('late')
  await get().abort()
  await late
  expect(contents()).toEqual(['user: read'])
  expect(get().takeReturnedDraft('w1')).toEqual({ text: 'unread\n\nlate', attachments: [] })
})

test('it comes back also when another session is shown by then', async () => {
  const [late, finish] = held(reply({}))
  const { get, set, emit } = await openStore({
    'vell:abort': late,
  })
  set({ isStreaming: true })
  await get().sendPrompt('unread')
  emit(queue('unread'))
  const stopped = get().abort()
  await get().switchSession(sessionFile('b'))
  finish()
  await stopped
  expect(get().takeReturnedDraft('w1')?.text).toBe('unread')
})

test.each([
  { state: 'works on', activity: 'working', read: false, shown: ['unread'], returned: undefined },
  { state: 'has read it', activity: 'working', read: true, shown: ['unread'], returned: undefined },
  { state: 'was stopped', activity: null, read: false, shown: [], returned: 'unread' },
] as const)(
  'of a turn that is left and joined again nothing is lost when its agent $state',
  async ({ activity, read, shown, returned }) => {
    const said = (content: string, timestamp: number) => ({ role: 'user', content, timestamp })
    const { get, set, emit } = await openStore({
      'session:switch': (path: string) =>
        path === sessionFile('a') ? runtime('a', { activity }) : runtime('b'),
      'session:get-messages': () =>
        reply({ messages: [said('go', 1), ...(read ? [said('unread', Date.now() + 1)] : [])] }),
      'vell:abort': () => {
        emit(queue())
        return reply({})
      },
    })
    set({ isStreaming: true })
    await get().sendPrompt('unread')
    emit(queue('unread'))
    await get().switchSession(sessionFile('b'))
    await get().switchSession(sessionFile('a'))
    const texts = () => get().messages.map(({ content }) => content)
    await eventually(() => expect(texts()).toEqual(['go', ...shown]))
    expect(get().takeReturnedDraft('w1')?.text).toBe(returned)
    await get().abort()
    expect(get().takeReturnedDraft('w1')?.text).toBe(activity && !read ? 'unread' : undefined)
  },
)

test('what the stopped agent keeps for its next turn stays in the chat', async () => {
  const { get, set, emit, contents } = await openStore({ 'vell:abort': () => reply({}) })
  set({ isStreaming: true })
  await get().sendPrompt('kept')
  emit(queue('kept'))
  await get().abort()
  expect(contents()).toEqual(['user: kept'])
  expect(get().takeReturnedDraft('w1')).toBeNull()
})

test('what an agent has not read when it dies comes back as well', async () => {
  const { get, set, emit, contents } = await openStore()
  get().handleSessionRuntime(runtime('a', { activity: 'working' }))
  set({ isStreaming: true })
  await get().sendPrompt('unread')
  emit(queue('unread'))
  get().handleSessionRuntime(runtime('a', { status: 'error', activity: 'failed', error: 'Killed' }))
  expect(contents()).toEqual(['system: Error: Killed'])
  expect(get().takeReturnedDraft('w1')?.text).toBe('unread')
})

test('an earlier prompt is edited before anything that waits, also one of the same words', async () => {
  const { get, set, emit, bridge, settle } = await openStore({
    'session:get-fork-messages': () => [{ entryId: 'e1', text: 'go on' }],
    'session:get-messages': () => reply({ messages: [] }),
    'session:set-name': () => reply({}),
    'session:fork': async () => {
      await Promise.resolve()
      get().queuePrompt('w1', 'written meanwhile', [])
      emit(queue(), { type: 'agent_end' })
      return reply({})
    },
  })
  set({ isStreaming: true, messages: [{ id: 'm1', role: 'user', content: 'go on', timestamp: 1 }] })
  await get().sendPrompt('go on')
  emit(queue('go on'))
  get().queuePrompt('w1', 'later', [])
  const resent = get().editAndResend('m1', 'better')
  await settle()
  get().resolveConfirm(true)
  expect(await resent).toBe(true)
  expect(bridge.callsTo('session:fork')).toEqual([['e1']])
  expect(bridge.callsTo('vell:prompt')).toEqual([['better', undefined]])
  expect(get().takeReturnedDraft('w1')?.text).toBe('written meanwhile\n\ngo on')
  emit({ type: 'agent_start' }, { type: 'agent_end' })
  await settle()
  expect(bridge.callsTo('vell:prompt').at(-1)?.[0]).toBe('later')
})

test('a refused prompt is not taken for an earlier one of the same words', async () => {
  const { get, set, bridge, contents } = await openStore({
    'session:get-fork-messages': () => [{ entryId: 'e1', text: 'go on' }],
    'session:get-messages': () => reply({ messages: [] }),
    'session:fork': () => reply({}),
    'vell:prompt': () => ({ ...reply({}), success: false, error: 'busy' }),
  })
  set({ messages: [{ id: 'm1', role: 'user', content: 'go on', timestamp: 1 }] })
  await get().sendPrompt('go on')
  expect(contents()).toEqual(['user: go on', 'user: go on', 'system: Error: busy'])
  expect(await get().editAndResend(get().messages[1]!.id, 'better')).toBe(false)
  expect(bridge.callsTo('session:fork')).toEqual([])
  await get().editAndResend('m1', 'better')
  expect(bridge.callsTo('session:fork')).toEqual([['e1']])
})

test('what waits in a turn that goes on behind a new session is not given back', async () => {
  const { get, set, emit } = await openStore({
    'session:new': async () => {
      await Promise.resolve()
      // As main tells it: first that there is another one, then that it is shown.
      const created = runtime('new', { status: 'stopped', sessionPath: null, active: false })
      get().handleSessionRuntime(created)
      get().handleSessionRuntime(runtime('a', { activity: 'working', active: false }))
      get().handleSessionRuntime({ ...created, active: true })
      return { ...created, active: true }
    },
  })
  set({ isStreaming: true })
  await get().sendPrompt('unread')
  emit(queue('unread'))
  await get().createNewSession()
  expect(get().takeReturnedDraft('w1')).toBeNull()
})

test('what waited long in a turn is shown once when it is read, and comes back when it is not', async () => {
  const { get, set, emit, contents } = await openStore({
    'vell:abort': () => {
      emit(queue())
      return reply({})
    },
  })
  set({ isStreaming: true })
  const waiting = ['before', 'after', 'unread']
  for (const text of waiting) await get().sendPrompt(text)
  emit(queue(...waiting))
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 10 * 60_000)
  try {
    const read = (content: string) => ({
      type: 'message_start',
      message: { role: 'user', content },
    })
    emit(read('before'), queue('after', 'unread'), queue('unread'), read('after'))
    expect(contents()).toEqual(waiting.map((text) => `user: ${text}`))
    now.mockReturnValue(Date.now() + 10 * 60_000)
    await get().abort()
    expect(get().takeReturnedDraft('w1')?.text).toBe('unread')
  } finally {
    now.mockRestore()
  }
})
