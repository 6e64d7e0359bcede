import { expect, test } from 'vitest'
import type { Message } from '../../../dev/agent/messages'
import { Run } from '../../../dev/agent/run'
import type { AgentEvent } from '../../../shared/types/agent'
import type { AppStore } from '../store'
import { held, type OpenStore, openStore, reply, runtime, sessionFile } from '../testing'

interface Moment {
  event: AgentEvent
  /** What the agent has in its session by then. */
  history: Message[]
}

/** A turn as the practice agent tells it, with thoughts, several tools, a steering prompt and a retry. */
async function recordTurn(): Promise<Moment[]> {
  const told: Moment[] = []
  const history: Message[] = []
  let clock = Date.now() - 60_000
  const send = (event: object) =>
    told.push(structuredClone({ event: event as AgentEvent, history }))
  const record = (message: Message) => {
    message.timestamp = clock++
    history.push(message)
  }
  const hear = (text: string) => {
    const message: Message = { role: 'user', content: [{ type: 'text', text }], timestamp: 0 }
    record(message)
    send({ type: 'message_start', message })
  }
  const run = new Run({
    ...{ send, record, remembered: () => history, model: { provider: 'p', id: 'm' }, pace: 0 },
    isSteered: () => false,
    execute: async (_call, _signal, onProgress) => {
      onProgress('half')
      return { text: 'whole' }
    },
  })
  const call = { name: 'bash', arguments: {} }
  send({ type: 'agent_start' })
  hear('go')
  await run.think('Hm.')
  await run.say('Done.')
  await run.callAll([call, call])
  await run.say('Done.')
  await run.callAll([call])
  hear('steer')
  await run.callAll([call])
  run.retry('overloaded')
  await run.callAll([call])
  await run.say('Done.')
  run.finish('stop')
  return told
}

const inHistory = (history: Message[]) =>
  history.flatMap((message) => {
    if (message.role !== 'user' && message.role !== 'assistant') return []
    return [message.content].flat().map((block) => {
      if (typeof block === 'string') return block
      if (block.type === 'toolCall') return block.id
      return block.type === 'thinking' ? block.thinking : block.type === 'text' ? block.text : ''
    })
  })

const inChat = ({ messages, streamingToolCalls }: AppStore) => [
  ...messages.flatMap(({ role, thinking, content, toolCalls = [] }) =>
    role === 'user' || role === 'assistant'
      ? [thinking, content, ...toolCalls.map(({ id }) => id)].filter(Boolean)
      : [],
  ),
  ...streamingToolCalls.keys(),
]

/** Comes back at one moment, is answered the history of another, and has read it at a third. */
async function comeBack(
  { get, emit, settle, bridge }: OpenStore,
  turn: Moment[],
  [back, answered, read]: [number, number, number],
): Promise<void> {
  const events = (from: number, to?: number) => turn.slice(from, to).map(({ event }) => event)
  const historyAt = (moment: number) => reply({ messages: turn[moment - 1]!.history as never })
  const [late, answer] = held(historyAt(answered))
  bridge.answers['session:get-messages'] = () => {
    bridge.answers['session:get-messages'] = () => historyAt(read)
    return late()
  }
  await get().switchSession(sessionFile(`${back}-${read}`))
  emit(...events(back, read))
  answer()
  while (get().sessionLoading) await settle()
  expect(inChat(get()), `${back} ${answered} ${read}`).toEqual(inHistory(turn[read - 1]!.history))
}

test('whoever comes back at any moment of a turn sees each part of it once, in its order', async () => {
  const turn = (await recordTurn()).filter(({ event }) => event.type !== 'message_update')
  const store = await openStore({
    'session:switch': (path) =>
      runtime(path.replace(/^.*\/|\.jsonl$/g, ''), { activity: 'working' }),
  })
  for (let back = 3; back < turn.length; back += 2) {
    const answered = back + (back % 4)
    const read = Math.min(answered + (back % 7), turn.length)
    if (answered <= read) await comeBack(store, turn, [back, answered, read])
  }
})

/** Until the history is read too, which lets the page breathe between its parts. */
async function settled({ get, settle }: OpenStore): Promise<void> {
  do await settle()
  while (get().sessionLoading)
  await settle()
}

test('of what waits for a turn that the chat has joined, one prompt goes out at its end', async () => {
  const store = await openStore()
  const { get, bridge, emit } = store
  const record = async (changes: object) => {
    get().handleSessionRuntime(runtime('a', changes))
    await settled(store)
  }
  await record({ activity: 'working' })
  for (const text of ['one', 'two']) get().queuePrompt('w1', text, [])
  emit({ type: 'agent_end' })
  await record({ activity: 'completed' })
  await record({ activity: 'completed', owesAnswer: true })
  expect(bridge.callsTo('vell:prompt')).toEqual([['one', undefined]])
  expect(get().isStreaming).toBe(true)
})

test('whoever comes back before a prompt has begun its turn sends nothing into it', async () => {
  const store = await openStore({
    'session:switch': (path) =>
      path === sessionFile('a') ? runtime('a', { owesAnswer: true }) : runtime('b'),
  })
  const { get, set, bridge } = store
  set({ isStreaming: true })
  get().queuePrompt('w1', 'next', [])
  await get().switchSession(sessionFile('b'))
  await get().switchSession(sessionFile('a'))
  await settled(store)
  expect(bridge.callsTo('vell:prompt')).toEqual([])
  // A command has answered it.
  get().handleSessionRuntime(runtime('a'))
  await settled(store)
  expect(bridge.callsTo('vell:prompt')).toEqual([['next', undefined]])
})
