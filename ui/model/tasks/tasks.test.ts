/*
 * Checks how reports about subagents become rows of tasks. Events of tool calls are folded into a
 * list from empty, snapshots of background runs replace the rows they name, and an agent's own
 * reports go through the lifecycle, progress and list functions. Several cases expect the very
 * same array back, which is how these functions tell that nothing has changed.
 */
import { describe, expect, test } from 'vitest'
import { replaceVellAsyncRuns } from '../../../shared/agent/subagent-async-runs'
import {
  applySubagentToolEvent,
  type SubagentToolEvent,
} from '../../../shared/agent/subagent-tool-calls'
import { tasksFromVellAsyncWidget } from '../../../shared/agent/subagent-widgets'
import type { SubagentTask } from '../../../shared/types/workflows'
import { applyQorLifecycle, applyQorProgress, applyQorSubagentList } from './tasks'

const tool = (changes: Partial<SubagentToolEvent>): SubagentToolEvent => ({
  toolCallId: 'c',
  args: { agent: 'scout', task: 'look' },
  details: undefined,
  phase: 'start',
  isError: false,
  source: 'vell-subagents',
  ...changes,
})
/**
 * The end brings no arguments, so the reducer has only the row left by the start, and the details,
 * to go by.
 */
const end = (changes: Partial<SubagentToolEvent> = {}) =>
  tool({ phase: 'end', args: undefined, ...changes })
const rowsAfter = (...events: SubagentToolEvent[]) =>
  events.reduce(applySubagentToolEvent, [] as SubagentTask[])
const brief = (tasks: SubagentTask[]) => tasks.map(({ id, status }) => `${id} ${status}`)

describe('tool calls that launch subagents', () => {
  // A failed or managing call leaves no row. Where the details list several subagents, one without
  // an id gets the call's id and its index, as in c:0; one still "running" when the call ends
  // counts as done, and "partial" as failed. An asyncId keeps the row running, as the work goes on
  // after the call.
  test.each([
    ['starts', [tool({})], ['c running']],
    ['ends', [tool({}), end()], ['c done']],
    ['fails as a whole', [tool({}), end({ isError: true })], []],
    [
      'only manages runs',
      [tool({ args: { action: 'list' } }), end({ details: { mode: 'management' } })],
      [],
    ],
    [
      'reports several',
      [
        tool({}),
        end({ details: { progress: [{ status: 'running' }, { id: 'x', status: 'partial' }] } }),
      ],
      ['c:0 done', 'x failed'],
    ],
    ['launches in the background', [tool({}), end({ details: { asyncId: 'r' } })], ['c running']],
  ])('a call that %s', (_what, events, expected) =>
    expect(brief(rowsAfter(...events))).toEqual(expected),
  )

  test('an update without news leaves the list alone', () => {
    const tasks = rowsAfter(tool({}))
    expect(applySubagentToolEvent(tasks, tool({ phase: 'update' }))).toBe(tasks)
  })
})

test('a background run follows the snapshots that name it', () => {
  // The widget is lines of text, of which only the one with the marker carries the JSON; the other
  // is ignored.
  const snapshot = (...runs: object[]) =>
    tasksFromVellAsyncWidget([
      'noise',
      `VELL_SUBAGENT_ASYNC_JSON:${JSON.stringify({ kind: 'vell-subagents.async-status-snapshot', runs })}`,
    ])!
  const launched = rowsAfter(tool({}), end({ details: { asyncId: 'r' } }))
  const steps = ['one', 'two'].map((id) => ({ id, label: id, state: 'complete' }))
  // The row of the launch gives way to one for each step, with the run's id in front. The host
  // step gets none, and the agents are those named in the run's label, in order.
  const tasks = replaceVellAsyncRuns(
    launched,
    snapshot({
      id: 'r',
      label: 'scout, critic',
      children: [...steps, { id: 'h', kind: 'host-step' }],
    }),
  )
  expect(brief(tasks)).toEqual(['r:one done', 'r:two done'])
  expect(tasks.map(({ agent }) => agent)).toEqual(['scout', 'critic'])
  expect(replaceVellAsyncRuns(tasks, snapshot())).toBe(tasks)
  // JSON that is cut off gives null and doesn't throw.
  expect(tasksFromVellAsyncWidget(['VELL_SUBAGENT_ASYNC_JSON:{'])).toBeNull()
})

test("an agent's own reports: what has finished stays finished, but for a lifecycle event", () => {
  const lifecycle = (status: string) => ({ id: 's', status, agent: 'scout', description: 'look' })
  const progress = { progress: { id: 's', status: 'running', currentTool: 'read' } }
  const running = applyQorProgress(applyQorLifecycle([], lifecycle('started')), progress)
  expect(running).toMatchObject([{ label: 'look', status: 'running', currentTool: 'read' }])
  const done = applyQorLifecycle(running, lifecycle('completed'))
  // The lifecycle function passes no progress on to qorTask, so the tool in use goes with the end.
  expect(done[0]).not.toHaveProperty('currentTool')
  // A late progress report still says "running", but a finished row keeps its own status.
  expect(applyQorProgress(done, progress)[0]?.status).toBe('done')
  expect(applyQorSubagentList(done, running)).toBe(done)
  // With a capital the status isn't recognised, so the list returns before the upsert, which would
  // make a new array.
  expect(applyQorLifecycle(done, lifecycle('Started'))).toBe(done)
})
