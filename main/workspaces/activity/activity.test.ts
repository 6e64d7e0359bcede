import { beforeEach, expect, test } from 'vitest'
import { type ActivityNotice, createWorkspaceActivityTracker } from './activity'
import { notificationBody, shouldNotify } from './notifications'

let active: string | null
let now: number
let notices: ActivityNotice[]
let changes: object[]
let answered: string[]
let tracker: ReturnType<typeof createWorkspaceActivityTracker>

beforeEach(() => {
  active = 'front'
  now = 0
  notices = []
  changes = []
  answered = []
  tracker = createWorkspaceActivityTracker({
    getActiveWorkspaceId: () => active,
    now: () => ++now,
    onChange: (map) => changes.push(map),
    onNotify: (notice) => notices.push(notice),
    onAnswered: (workspaceId) => answered.push(workspaceId),
  })
})

const one = { runtimeId: 'rt-1', sessionPath: '/s/1' }
const two = { runtimeId: 'rt-2' }
const state = (workspaceId: string) => tracker.getMap()[workspaceId]?.state

test('a turn that ends in the background leaves a mark until the workspace is seen', () => {
  tracker.handleAgentStart('back', one)
  expect(state('back')).toBe('working')
  tracker.handleAgentEnd('back', one, 'completed')
  expect(state('back')).toBe('completed')
  expect(notices).toEqual([{ workspaceId: 'back', kind: 'completed', ...one }])
  tracker.handleWorkspaceSeen('back')
  expect(changes.at(-1)).toEqual({})
})

test('in front of the user it leaves none, but is told', () => {
  tracker.handleAgentStart('front', one)
  tracker.handleAgentEnd('front', one, 'completed')
  expect(state('front')).toBeUndefined()
  expect(notices).toHaveLength(1)
})

test('an end without a start is told to nobody', () => {
  tracker.handleAgentEnd('back', one, 'completed')
  expect(state('back')).toBe('completed')
  expect(notices).toEqual([])
})

test('a crash in a turn fails once; a stop in a turn, or a crash between turns, does not', () => {
  tracker.handleAgentStart('back', one)
  tracker.handleStatusChange('back', 'stopped', one)
  expect(state('back')).toBeUndefined()
  expect(notices).toEqual([])
  tracker.handleProcessExit('back', one)
  expect(state('back')).toBe('failed')
  expect(notices).toEqual([{ workspaceId: 'back', kind: 'failed', ...one }])
  tracker.handleStatusChange('back', 'running', one)
  expect(state('back')).toBeUndefined()
  tracker.handleStatusChange('back', 'stopped', one)
  tracker.handleProcessExit('back', one)
  expect(notices).toHaveLength(1)
})

test('how a turn ended is still to be seen when its agent has been restarted', () => {
  for (const outcome of ['completed', 'failed'] as const) {
    tracker.handleAgentStart('back', one)
    tracker.handleAgentEnd('back', one, outcome)
    expect(notices.at(-1)?.kind).toBe(outcome)
    for (const status of ['stopped', 'starting', 'running'] as const) {
      tracker.handleStatusChange('back', status, one)
    }
    expect(state('back')).toBe(outcome)
  }
})

test('a tab closed in the middle of a turn no longer works', () => {
  tracker.handleAgentStart('back', one)
  tracker.handleAgentStart('back', two)
  tracker.handleRuntimeClosed(one.runtimeId)
  expect(state('back')).toBe('working')
  tracker.handleRuntimeClosed(two.runtimeId)
  expect(state('back')).toBeUndefined()
})

test('a failed start is told though no turn ran', () => {
  tracker.handleStatusChange('back', 'starting', one)
  tracker.handleStatusChange('back', 'error', one)
  expect([state('back'), notices.length]).toEqual(['failed', 1])
})

test('work outweighs an outcome, the latest outcome wins, a dialog outweighs all', () => {
  tracker.handleAgentStart('back', one)
  tracker.handleStatusChange('back', 'error', two)
  expect(state('back')).toBe('working')
  tracker.handlePendingCounts({ back: 1 })
  tracker.handlePendingCounts({ back: 2 })
  expect(state('back')).toBe('needs-approval')
  expect(notices.filter(({ kind }) => kind === 'needs-approval')).toEqual([
    { workspaceId: 'back', kind: 'needs-approval' },
  ])
  expect(answered).toEqual([])
  tracker.handlePendingCounts({})
  expect(answered).toEqual(['back'])
  tracker.handleAgentEnd('back', one, 'completed')
  expect(state('back')).toBe('completed')
  tracker.handleWorkspaceRemoved('back')
  expect(tracker.getMap()).toEqual({})
})

test.each([
  ['front', true, false],
  ['front', false, true],
  ['back', true, true],
  ['', false, false],
])('workspace %j, window focused %j: notifies %j', (workspaceId, isWindowFocused, expected) => {
  const attention = { isEnabled: true, isWindowFocused, activeWorkspaceId: 'front' }
  expect(shouldNotify({ workspaceId }, attention)).toBe(expected)
  expect(shouldNotify({ workspaceId }, { ...attention, isEnabled: false })).toBe(false)
})

test('the text invites to open a session that is known', () => {
  const notice = { workspaceId: 'w', kind: 'completed' } as const
  expect(notificationBody(notice)).toBe('Vell finished working.')
  expect(notificationBody({ ...notice, sessionPath: '/s' })).toBe(
    'Vell finished working. Click to open the finished session.',
  )
})
