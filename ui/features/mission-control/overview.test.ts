import { expect, test } from 'vitest'
import type { WorkflowRun } from '../../../shared/types/workflows'
import { runtime } from '../../store/testing'
import { attentionCount, liveRuntimes, recentRuns, runtimeState } from './overview'

test('the shown session comes first, a stopped one stays only with an outcome, and all count', () => {
  const all = [
    runtime('idle'),
    runtime('gone', { status: 'stopped' }),
    runtime('done', { status: 'stopped', activity: 'completed' }),
    runtime('asks', { activity: 'needs-approval' }),
    runtime('broken', { status: 'error' }),
    runtime('begins', { status: 'starting' }),
  ]
  const live = liveRuntimes(Object.fromEntries(all.map((one) => [one.runtimeId, one])), 'asks')
  expect(live.map((one) => `${one.runtimeId}: ${runtimeState(one)}`)).toEqual([
    'asks: needsApproval',
    'idle: idle',
    'done: completed',
    'broken: failed',
    'begins: working',
  ])

  const runs = Array.from({ length: 9 }, (_, day) => ({
    runId: String(day),
    status: day === 0 ? 'failed' : 'completed',
    updatedAt: `2026-01-0${day + 1}`,
  })) as WorkflowRun[]
  expect(
    recentRuns(runs)
      .map(({ runId }) => runId)
      .join(''),
  ).toBe('87654321')
  expect(attentionCount(live, runs)).toBe(3)
})
