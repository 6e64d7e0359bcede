import { describe, expect, test } from 'vitest'
import { DEFAULT_SETTINGS } from '../../../shared/settings/app-settings'
import type { CouncilMemberResult } from '../../../shared/types/council'
import type { CouncilConfig } from '../../../shared/types/settings'
import type { Answers } from '../../../test/fake-bridge'
import { held, openStore, RUNNING, runtime, WORKSPACE } from '../testing'

const OTHER = { ...WORKSPACE, id: 'w2', name: 'other', path: '/other' }
const RESULTS: CouncilMemberResult[] = [
  { id: 'vell', status: 'contributed', plan: 'a' },
  { id: 'codex', status: 'timed-out' },
]

const installed =
  (...ids: CouncilMemberResult['id'][]) =>
  () => ({ agents: ids.map((id) => ({ id, found: true })) })
const failing = (message: string) => () => Promise.reject(new Error(message))

async function openCouncil(answers: Answers = {}, config: Partial<CouncilConfig> = {}) {
  const store = await openStore({
    'council:detect': installed('vell', 'claude', 'codex'),
    'council:run-consultants': () => ({ results: RESULTS }),
    'council:arbiter': () => ({ plan: 'the plan' }),
    'workspace:set-active': (id) => (id === OTHER.id ? OTHER : WORKSPACE),
    ...answers,
  })
  const council = { ...DEFAULT_SETTINGS.council, enabled: true, ...config }
  store.set({ settings: { ...DEFAULT_SETTINGS, council }, workspaces: [WORKSPACE, OTHER] })
  return store
}

test('a council asks those that are chosen and installed, and one works at a time', async () => {
  const [consult, answer] = held({ results: RESULTS })
  const [merge, finish] = held({ plan: 'the plan' })
  const { get, bridge, settle } = await openCouncil(
    { 'council:run-consultants': consult, 'council:arbiter': merge },
    { members: { vell: true, claude: false, codex: true } },
  )
  const stream = (id: 'vell' | 'codex', chunk: string) =>
    bridge.push('event:council-progress', { id, chunk })
  const asked = get().runCouncil('do it')
  await settle()
  stream('vell', 'a')
  stream('codex', 'x')
  stream('vell', 'b')
  await get().runCouncil('and this')
  expect(get().returnedDrafts.w1?.text).toBe('and this')
  expect(get().councilRun).toMatchObject({
    members: ['vell', 'codex'],
    partials: { vell: 'ab', codex: 'x' },
  })

  answer()
  await settle()
  stream('vell', 'Hm.')
  expect(get().councilRun).toMatchObject({ phase: 'merging', consensus: 'Hm.' })
  finish()
  await asked
  expect(get().councilRun).toMatchObject({ phase: 'awaiting-approval', consensus: 'the plan' })
})

test.each<[string, Answers, number]>([
  ['Council needs at least 2 agents', { 'council:detect': installed('vell') }, 0],
  ['Council failed: boom', { 'council:run-consultants': failing('boom') }, 0],
  ['No consultant produced', { 'council:run-consultants': () => ({ results: [RESULTS[1]!] }) }, 1],
  ['Arbiter failed: boom', { 'council:arbiter': failing('boom') }, 2],
])('refused with "%s", the request comes back', async (reason, answers, cards) => {
  const { get } = await openCouncil(answers)
  await get().runCouncil('do it')
  expect(get().councilRun).toMatchObject({
    phase: 'refused',
    reason: expect.stringContaining(reason),
    results: { length: cards },
  })
  expect(get().returnedDrafts.w1?.text).toBe('do it')
})

test('a stopped agent is started first; if that fails, the request comes back', async () => {
  const { get, set, bridge } = await openCouncil({ 'vell:start': failing('No agent') })
  set({ vellStatus: 'stopped' })
  await get().runCouncil('do it')
  expect(get()).toMatchObject({ councilRun: null, returnedDrafts: { w1: { text: 'do it' } } })

  bridge.answers['vell:start'] = () => RUNNING
  await get().runCouncil('do it')
  expect(get()).toMatchObject({ vellStatus: 'running', councilRun: { consensus: 'the plan' } })
})

test('after a failed revision the earlier plan is approved, once', async () => {
  const { get, bridge } = await openCouncil()
  await get().runCouncil('do it')
  bridge.answers['council:arbiter'] = failing('boom')
  expect(await get().reviseCouncilPlan('shorter')).toBe(false)
  expect(get().councilRun?.reason).toBe('Arbiter failed: boom')
  await Promise.all([get().approveCouncilPlan(), get().approveCouncilPlan()])
  expect(bridge.callsTo('vell:prompt').map(([text]) => text)).toEqual([
    'Implement the following plan. It was reviewed and approved by the user.\n\nAPPROVED PLAN:\nthe plan',
  ])
})

describe('approved while another project is shown', () => {
  type Store = Awaited<ReturnType<typeof openCouncil>>

  async function planLeftBehind() {
    const store = await openCouncil()
    await store.get().runCouncil('do it')
    store.set({ activeWorkspace: OTHER })
    return store
  }

  test('the plan goes to its own, once its session has loaded', async () => {
    const { get, bridge, settle } = await planLeftBehind()
    await Promise.all([get().approveCouncilPlan(), get().approveCouncilPlan()])
    await expect.poll(() => bridge.callsTo('vell:prompt')).toHaveLength(1)
    await settle()
    expect(get()).toMatchObject({ activeWorkspace: WORKSPACE, councilRun: null })
    expect(get().sendQueues).toEqual({})
    expect(get().messages.map(({ role }) => role)).toEqual(['assistant', 'user'])
  })

  test.each<[string, (store: Store) => void]>([
    ['has been removed', ({ set }) => set({ workspaces: [OTHER] })],
    [
      'still working in project',
      ({ set }) => set({ sessionRuntimes: { a: runtime('a', { activity: 'working' }) } }),
    ],
    ['was not opened', ({ set }) => set({ editorDirty: true })],
  ])('the plan stays up when it is told: %s', async (reason, hinder) => {
    const store = await planLeftBehind()
    const { get, bridge, settle } = store
    hinder(store)
    const approved = get().approveCouncilPlan()
    await settle()
    get().resolveConfirm(false)
    await approved
    await settle()
    expect(get().councilRun).toMatchObject({
      phase: 'awaiting-approval',
      reason: expect.stringContaining(reason),
    })
    expect([...bridge.callsTo('vell:prompt'), ...bridge.callsTo('vell:steer')]).toEqual([])
  })
})
