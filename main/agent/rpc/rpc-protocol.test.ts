import { writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { AgentScript } from '../../../dev/agent/testing'
import type { AgentEvent } from '../../../shared/types/agent'
import { eventually } from '../../../test/eventually'
import { scriptedAgents } from '../testing'
import { RETRY_PATIENCE_MS } from './owed-answers'

const agent = scriptedAgents()

type Steps = NonNullable<NonNullable<AgentScript['on']>[string]>

/** What the manager emits when the agent answers one command with these steps. */
async function answer(steps: unknown[]) {
  const scripted = agent({ on: { abort: [...steps, { reply: {} }] as Steps } })
  await scripted.start()
  scripted.heard.length = 0
  await scripted.manager.sendCommand({ type: 'abort' })
  return scripted
}

const raw = (text: string) => ({ raw: text })
const bad = (line: string) => ['parse-error', line]

test('lines come out whole, however they were written', async () => {
  const text = Buffer.from('{"type":"note","text":"и"}\r\n')
  const cut = text.indexOf(0xd0) + 1
  const { heard } = await answer([
    raw('{"type":"a"}\n{"type":"b"}\n\n\r\n{"ty'),
    { wait: 30 },
    raw('pe":"c"}\n'),
    { rawBase64: text.subarray(0, cut).toString('base64') },
    { wait: 30 },
    { rawBase64: text.subarray(cut).toString('base64') },
    raw('oops\n[1]\nnull\n7\n'),
  ])
  expect(heard).toEqual([
    { type: 'a' },
    { type: 'b' },
    { type: 'c' },
    { type: 'note', text: 'и' },
    ...['oops', '[1]', 'null', '7'].map(bad),
  ])
})

test('a frame is emitted under its type, save for the names of the manager', async () => {
  const { manager, start } = agent({
    on: {
      abort: [
        { send: { type: 'agent_start' } },
        { send: { type: 'exit' } },
        { send: { type: 'error' } },
        { reply: {} },
      ],
    },
  })
  await start()
  const seen: unknown[] = []
  manager.on('event', ({ type }) => seen.push(`event ${type}`))
  for (const name of ['agent_start', 'exit']) manager.on(name, () => seen.push(name))
  await manager.sendCommand({ type: 'abort' })
  expect(seen).toEqual(['event agent_start', 'agent_start', 'event exit', 'event error'])
})

test('commands are numbered through restarts; a refusal is a reply', async () => {
  const { manager, start, commands } = agent({
    on: { set_model: [{ reply: { success: false, error: 'no such model' } }] },
  })
  await expect(manager.sendCommand({ type: 'abort' })).rejects.toThrow(
    'Vell process is not running',
  )
  manager.sendExtensionUiResponse('lost', { value: '' })
  await start()
  const refusal = await manager.sendCommand({ type: 'set_model', provider: 'p', modelId: 'm' })
  expect(refusal).toEqual({ type: 'response', id: 'req-1', success: false, error: 'no such model' })
  manager.stop()
  await start()
  manager.sendExtensionUiResponse('d1', { confirmed: true })
  await manager.sendCommand({ type: 'abort', id: 'mine' })
  expect(commands().filter(({ id }) => id !== '__startup_probe__')).toEqual([
    { type: 'set_model', provider: 'p', modelId: 'm', id: 'req-1' },
    { type: 'extension_ui_response', id: 'd1', confirmed: true },
    { type: 'abort', id: 'req-2' },
  ])
})

test('at most 64 commands wait; a stop fails them', async () => {
  const { manager, start } = agent({ on: { bash: [] } })
  await start()
  const waiting = Array.from({ length: 64 }, () => manager.sendCommand({ type: 'bash' }))
  const settled = Promise.allSettled(waiting)
  await expect(manager.sendCommand({ type: 'bash' })).rejects.toThrow('Too many pending responses')
  manager.stop()
  for (const result of await settled) {
    expect(result).toMatchObject({ reason: new Error('Vell process killed') })
  }
  await start()
  expect(await manager.sendCommand({ type: 'abort' })).toMatchObject({ id: 'req-66' })
})

test('a reply that comes too late is an event', async () => {
  const { manager, start, heard, options } = agent({
    on: { bash: [{ wait: { file: 'go' } }, { reply: {} }] },
  })
  await start()
  heard.length = 0
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const command = manager.sendCommand({ type: 'bash' })
  vi.advanceTimersByTime(30_000)
  vi.useRealTimers()
  await expect(command).rejects.toMatchObject({
    name: 'RpcTimeoutError',
    commandType: 'bash',
    message: 'Command bash timed out after 30000ms',
  })
  writeFileSync(`${options.cwd}/go`, '')
  await eventually(() => expect(heard).toMatchObject([{ type: 'response', id: 'req-1' }]))
})

test('a ready frame negotiates, also when the probe was answered before', async () => {
  const ready = { type: 'ready', supportedProtocolVersions: [1, 2] }
  const { commands, heard } = await answer([{ send: ready }])
  expect(heard).toEqual([])
  await eventually(() => {
    expect(commands()).toContainEqual({
      type: 'negotiate_protocol',
      protocolVersion: 2,
      id: 'req-2',
    })
  })
})

test('deltas tell where they start, a field at a time', async () => {
  const delta = (type: string, text: string) => ({
    send: { type: 'message_update', assistantMessageEvent: { type, delta: text } },
  })
  const { frames, manager } = await answer([
    { send: { type: 'message_start', message: { role: 'assistant' } } },
    delta('text_delta', 'abc'),
    delta('thinking_delta', 'hm'),
    { send: { type: 'message_start', message: { role: 'user' } } },
    delta('text_delta', 'de'),
    delta('toolcall_delta', '{}'),
  ])
  const offsets = frames().flatMap(({ assistantMessageEvent: event }: AgentEvent) =>
    event ? [(event as { offset?: number }).offset] : [],
  )
  expect(offsets).toEqual([0, 0, 3, undefined])
  expect(manager.getStreamingText()).toEqual({ content: 'abcde', thinking: 'hm' })
})

const whole = { type: 'big', text: 'ы'.repeat(20) }
const bytes = Buffer.from(JSON.stringify(whole))

/** The pieces of a frame as lines, with any of their fields changed. */
function pieces(count: number, changes: Record<string, unknown> = {}, content = bytes): string[] {
  const size = Math.ceil(content.length / count)
  return Array.from({ length: count }, (_, index) =>
    JSON.stringify({
      type: 'rpc_chunk',
      chunkId: 'c',
      index,
      count,
      byteLength: content.length,
      data: content.subarray(index * size, (index + 1) * size).toString('base64'),
      ...changes,
    }),
  )
}
const lines = (all: string[]) => raw(all.map((line) => `${line}\n`).join(''))

test('a frame in pieces comes out as one', async () => {
  const { heard } = await answer([{ chunked: whole, pieceBytes: 7 }, lines(pieces(3))])
  expect(heard).toEqual([whole, whole])
})

test('a line between two pieces drops them and itself', async () => {
  const [first, second] = pieces(2) as [string, string]
  const { heard } = await answer([lines([first, '{"type":"a"}', second, '{"type":"b"}'])])
  expect(heard).toEqual([bad('{"type":"a"}'), bad(second), { type: 'b' }])
})

test('pieces out of order are refused from the first wrong one on', async () => {
  const [first, second, third] = pieces(3) as [string, string, string]
  const { heard } = await answer([lines([first, third, second])])
  expect(heard).toEqual([bad(third), bad(second)])
})

test('the limits of a ready frame hold until the next start', async () => {
  const ready = { type: 'ready', maxFrameBytes: 10, maxReassembledFrameBytes: 70 }
  const nonsense = { type: 'ready', maxFrameBytes: 1.5, maxReassembledFrameBytes: 0 }
  const eight = pieces(8)
  const { heard, manager, start } = agent({
    on: {
      abort: [{ send: ready }, { send: nonsense }, lines(eight), { reply: {} }],
      bash: [lines(eight), { reply: {} }],
    },
  })
  await start()
  heard.length = 0
  await manager.sendCommand({ type: 'abort' })
  expect(heard).toEqual(eight.map(bad))
  manager.stop()
  await start()
  heard.length = 0
  await manager.sendCommand({ type: 'bash' })
  expect(heard).toEqual([whole])
})

test('a piece that breaks a rule is a parse error', async () => {
  const tooLarge = Buffer.alloc(1024 * 1024 + 1).toString('base64')
  const broken = [
    pieces(2, { count: 1 })[0],
    pieces(2, { index: 2 })[0],
    pieces(2, { count: 65 })[0],
    pieces(2, { chunkId: 'x'.repeat(129) })[0],
    pieces(2, { data: 'AA\nA' })[0],
    pieces(2, { data: 'AB==' })[0],
    pieces(2, { data: 'A-_A' })[0],
    pieces(2, { data: 'AAA' })[0],
    pieces(2, { data: '' })[0],
    pieces(2, { byteLength: 64 * 1024 * 1024 + 1 })[0],
    pieces(2, { byteLength: '60' })[0],
    pieces(2, { byteLength: 3 * 1024 * 1024, data: tooLarge })[0],
  ].map(String)
  const { heard } = await answer([lines(broken)])
  expect(heard).toEqual(broken.map(bad))
})

test.each([
  ['is not UTF-8', Buffer.from([0x7b, 0xff, 0x7d, 0x20])],
  ['is a list', Buffer.from('[1,2,3]')],
  ['is no JSON', Buffer.from('{"type":')],
])('a complete sequence that %s is a parse error', async (_, content) => {
  const [first, last] = pieces(2, {}, content) as [string, string]
  const { heard } = await answer([lines([first, last, '{"type":"next"}'])])
  expect(heard).toEqual([bad(last), { type: 'next' }])
})

test.each([
  ['more', -1],
  ['fewer', 1],
])('%s bytes than declared are a parse error', async (_, difference) => {
  const all = pieces(2, { byteLength: bytes.length + difference })
  const { heard } = await answer([lines(all)])
  expect(heard).toEqual([bad(all[1]!)])
})

test("a prompt's result is left out once its run or its reply has told how it went", async () => {
  const result = (text: string) => ({ send: { type: 'prompt_result', text } })
  const run = [{ send: { type: 'agent_start' } }, { send: { type: 'agent_end' } }]
  const { manager, start, heard } = agent({
    on: {
      prompt: [{ reply: {} }],
      steer: [...run, { reply: {} }],
      abort: [result('ran'), result('refused'), { reply: {} }],
    },
  })
  await start()
  const say = (type: string) => manager.sendCommand({ type, message: '' })
  await say('prompt')
  await say('steer')
  await say('prompt')
  await say('abort')
  const told = heard.filter((event) => (event as AgentEvent).type === 'prompt_result')
  expect(told).toEqual([result('refused').send])
})

test('a control prompt is no work, and what is said about it settles no prompt of the user', async () => {
  const result = (text: string, status = 'ok') => ({
    send: { type: 'prompt_result', text, status },
  })
  const output = { send: { type: 'command_output', text: 'Stopped.' } }
  const { manager, start, frames } = agent({
    on: {
      prompt: [
        [output, { reply: {} }, result('control')],
        [{ reply: {} }],
        [result('control, overtaking'), { reply: {} }],
        [{ reply: {} }],
      ],
      abort: [result('refused', 'error'), result('control, in order'), output, { reply: {} }],
    },
  })
  await start()
  const owing: boolean[] = []
  manager.on('owing-change', () => owing.push(manager.owesAnswer))
  expect(await manager.sendControlPrompt('/stop')).toMatchObject({ success: true })
  expect(owing).toEqual([])

  await manager.sendCommand({ type: 'prompt', message: 'go' })
  await manager.sendControlPrompt('/stop')
  await manager.sendControlPrompt('/stop')
  expect(owing).toEqual([true])
  await manager.sendCommand({ type: 'abort' })
  expect(frames()).toEqual([result('refused', 'error').send, output.send])
  expect(owing).toEqual([true, false])
})

test('a control prompt sent just before the run begins lets nobody hear the result of that run', async () => {
  const event = (type: string) => ({ send: { type } })
  const { manager, start, frames } = agent({
    on: {
      prompt: [{ reply: {} }],
      steer: [event('agent_start'), event('prompt_result'), event('agent_end'), { reply: {} }],
      abort: [event('prompt_result'), { reply: {} }],
    },
  })
  await start()
  const say = (type: string) => manager.sendCommand({ type, message: '' })
  await say('prompt')
  await manager.sendControlPrompt('/stop')
  await say('steer')
  await say('prompt')
  await say('abort')
  expect(frames().filter(({ type }) => type === 'prompt_result')).toEqual([])
})

test('an agent owes an answer from a long command or a failed turn on, until it comes', async () => {
  const event = (type: string) => ({ send: { type } })
  const { manager, start } = agent({
    on: {
      prompt: [
        [{ reply: {} }],
        [event('agent_start'), { reply: {} }],
        [{ reply: { success: false } }],
      ],
      get_state: [{ reply: { data: { isStreaming: false } } }],
      steer: [event('auto_retry_start'), { reply: {} }],
      abort: [event('auto_retry_end'), { reply: {} }],
    },
  })
  await start()
  const after = async (type: string) => {
    await manager.sendCommand({ type, message: '' })
    return manager.owesAnswer
  }
  const types = ['prompt', 'get_state', 'prompt', 'prompt', 'steer', 'abort']
  const owing: boolean[] = []
  for (const type of types) owing.push(await after(type))
  expect(owing).toEqual([true, false, false, false, true, false])

  const left = manager.sendCommand({ type: 'compact' }).catch(() => {})
  expect(manager.owesAnswer).toBe(true)
  manager.stop()
  await left
  expect(manager.owesAnswer).toBe(false)
})

test('an agent owes an answer after a failed run, until it is clear that none will follow', async () => {
  const event = (type: string) => ({ send: { type } })
  const failure = { role: 'assistant', content: [], stopReason: 'error' }
  const failedRun = [
    event('agent_start'),
    { send: { type: 'agent_end', messages: [failure] } },
    { reply: {} },
  ]
  const { manager, start, frames } = agent({
    on: {
      prompt: [
        failedRun,
        [...failedRun, { wait: 100 }, event('auto_retry_start')],
        failedRun,
        [event('auto_retry_start'), ...failedRun.slice(-1)],
      ],
      fork: [[{ reply: { data: { cancelled: true } } }], [{ reply: {} }]],
      get_state: [{ reply: { data: { isStreaming: false } } }],
      steer: [event('auto_retry_start'), event('agent_start'), { reply: {} }],
      abort: [[{ reply: { success: false } }], [{ reply: {} }]],
    },
  })
  await start()
  const after = async (type: string) => {
    await manager.sendCommand({ type, message: '' })
    return manager.owesAnswer
  }
  const untilPatienceEnds = () => sleep(RETRY_PATIENCE_MS + 100)
  expect([await after('prompt'), await after('get_state')]).toEqual([true, true])
  await untilPatienceEnds()
  expect(manager.owesAnswer).toBe(false)

  await after('prompt')
  await untilPatienceEnds()
  expect([await after('get_state'), await after('abort')]).toEqual([true, true])
  const toldEnds = () => frames().filter(({ type }) => type === 'auto_retry_end')
  expect(toldEnds()).toEqual([])
  expect(await after('abort')).toBe(false)
  expect(toldEnds()).toEqual([{ type: 'auto_retry_end', success: false }])

  expect([await after('prompt'), await after('abort')]).toEqual([true, false])
  expect(toldEnds()).toHaveLength(1)
  expect(await after('steer')).toBe(false)

  await after('prompt')
  await after('get_state')
  expect([await after('fork'), await after('fork')]).toEqual([true, false])
})
