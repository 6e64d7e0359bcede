import { beforeEach, expect, test } from 'vitest'
import type { AgentScript } from '../../../dev/agent/testing'
import type {
  AgentEvent,
  PendingPromptCounts,
  StatusChangeEvent,
} from '../../../shared/types/agent'
import { eventually } from '../../../test/eventually'
import type { VellRpcManager } from '../../agent/run/process-manager'
import { type ScriptedManager, scriptedAgents } from '../../agent/testing'
import { createVellEventRouter } from './event-router'

const agent = scriptedAgents()

let active: VellRpcManager | null
let now: number
let shown: (AgentEvent | StatusChangeEvent)[]
let counts: PendingPromptCounts[]
let owners: Map<VellRpcManager, string>
let router: ReturnType<typeof createVellEventRouter>

beforeEach(() => {
  active = null
  now = 0
  shown = []
  counts = []
  owners = new Map()
  router = createVellEventRouter({
    getActiveManager: () => active,
    workspaceIdFor: (manager) => owners.get(manager) ?? null,
    broadcastEvent: (event) => shown.push(event),
    broadcastPendingCounts: (update) => counts.push(update),
    now: () => now,
  })
})

const ask = (id: string, fields: object = {}): AgentEvent => ({
  type: 'extension_ui_request',
  id,
  method: 'confirm',
  ...fields,
})

/** A running agent of the workspace that sends these frames at each "abort", a list a time. */
async function speaker(workspaceId: string, ...turns: AgentEvent[][]): Promise<ScriptedManager> {
  const steps = turns.map((turn) => [...turn.map((send) => ({ send })), { reply: {} }])
  const scripted = agent({ on: { abort: steps as NonNullable<AgentScript['on']>[string] } })
  owners.set(scripted.manager, workspaceId)
  router.attachManager(scripted.manager)
  await scripted.start()
  return scripted
}
const speak = ({ manager }: ScriptedManager) => manager.sendCommand({ type: 'abort' })

/** The dialog answers that reached an agent so far. */
async function answers(scripted: ScriptedManager) {
  await scripted.manager.sendCommand({ type: 'get_state' })
  return scripted
    .commands()
    .flatMap(({ type, ...answer }) => (type === 'extension_ui_response' ? [answer] : []))
}

test('shows one dialog after the other and counts those that wait', async () => {
  const a = await speaker('w', [ask('1'), ask('2')])
  active = a.manager
  await speak(a)
  expect(shown).toEqual([ask('1')])
  expect(counts.at(-1)).toEqual({ w: 2 })
  router.respond('1', { confirmed: true })
  expect(shown).toEqual([ask('1'), ask('2')])
  expect(counts.at(-1)).toEqual({ w: 1 })
  router.respond('2', { confirmed: false })
  expect(counts.at(-1)).toEqual({})
  expect(await answers(a)).toEqual([
    { id: '1', confirmed: true },
    { id: '2', confirmed: false },
  ])
})

test('a background agent is silent, but its dialog and status wait for it to come forward', async () => {
  const line = ask('s', { method: 'setStatus', statusKey: 'ci', statusText: 'green' })
  const a = await speaker('a', [])
  const b = await speaker('b', [{ type: 'agent_start' }, line, ask('1')])
  active = a.manager
  await speak(b)
  expect(shown).toEqual([])
  expect(counts).toEqual([{ b: 1 }])
  active = b.manager
  router.flush('a')
  expect(shown).toEqual([])
  router.flush('b')
  router.flush('b')
  expect(shown).toEqual([line, ask('1'), line, ask('1')])
  expect(router.getPendingCounts()).toEqual({ b: 1 })
})

test('agents that choose the same id each get their own answer, and only that', async () => {
  const a = await speaker('a', [ask('same')])
  const b = await speaker('b', [ask('same')])
  active = a.manager
  await speak(a)
  active = b.manager
  await speak(b)
  const [first, second] = shown.map((event) => (event as AgentEvent).id as string)
  expect(first).not.toBe(second)
  // The user's click on the first dialog arrives after the second agent came forward.
  router.respond(first!, { confirmed: true })
  expect(await answers(b)).toEqual([])
  router.respond(second!, { confirmed: false })
  expect(await answers(a)).toEqual([{ id: 'same', confirmed: true }])
  expect(await answers(b)).toEqual([{ id: 'same', confirmed: false }])
})

test('an answer to a dialog of an ended process reaches nobody', async () => {
  const a = await speaker('w', [ask('1')], [ask('1')])
  const b = await speaker('w', [])
  active = a.manager
  await speak(a)
  a.manager.stop()
  expect(counts.at(-1)).toEqual({})
  expect(shown).toContainEqual(expect.objectContaining({ method: 'cancel', targetId: '1' }))
  await a.start()
  await speak(a)
  active = b.manager
  router.respond('1', { confirmed: true })
  router.respond('a notification', { value: '' })
  expect([await answers(a), await answers(b)]).toEqual([[], []])
  expect(router.getPendingCounts()).toEqual({ w: 1 })
})

test('a dialog of a start that crashed goes, one of the next start is answered before it is ready', async () => {
  const a = agent({
    start: [[{ send: ask('1') }, { wait: 100 }, { exit: 1 }], [{ send: ask('2') }]],
    on: { probe: [] },
  })
  owners.set(a.manager, 'w')
  active = a.manager
  router.attachManager(a.manager)
  void a.start()
  await eventually(() => expect(shown.at(-1)).toEqual(ask('2')))
  expect(shown).toContainEqual(expect.objectContaining({ method: 'cancel', targetId: '1' }))
  expect(router.getPendingCounts()).toEqual({ w: 1 })
  router.respond('2', { confirmed: true })
  const answer = { type: 'extension_ui_response', id: '2', confirmed: true }
  await eventually(() => expect(a.commands()).toContainEqual(answer))
  expect(a.manager.getStatus().status).toBe('starting')
})

test('a dialog that its agent withdraws gives way to the next', async () => {
  const cancel = ask('c', { method: 'cancel', targetId: '1' })
  const a = await speaker('w', [ask('1')], [cancel, ask('2')])
  active = a.manager
  await speak(a)
  await speak(a)
  expect(shown).toEqual([ask('1'), cancel, ask('2')])
  expect(counts.at(-1)).toEqual({ w: 1 })
})

test.each([
  ['when its agent comes to the front', () => router.flush('w')],
  ['with the answer that comes too late', () => router.respond('1', { value: 'late' })],
])('a dialog whose time has passed is taken back %s', async (_when, look) => {
  const a = await speaker('w', [
    ask('1', { timeout: 10 }),
    ask('2', { timeout: 20 }),
    ask('3', { timeout: 30 }),
  ])
  active = a.manager
  await speak(a)
  now = 20
  expect(router.getPendingCounts()).toEqual({ w: 2 })
  look()
  expect(shown.map((event) => (event as AgentEvent).id)).toEqual(['1', '1-gone', '3'])
  expect(shown[1]).toMatchObject({ method: 'cancel', targetId: '1' })
  expect(counts.at(-1)).toEqual({ w: 1 })
})

test("only the status of the agent in front is told, with the agent's other events", async () => {
  const a = await speaker('a', [{ type: 'agent_start' }])
  active = a.manager
  await speak(a)
  a.manager.stop()
  await eventually(() => expect(shown).toHaveLength(2))
  expect(shown).toEqual([
    { type: 'agent_start' },
    { type: 'status_change', ...a.manager.getStatus() },
  ])
})
