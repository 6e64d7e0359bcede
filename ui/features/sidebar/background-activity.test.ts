/*
 * Checks which background state wins and which workspaces and states are left out. The expected
 * labels are the finished English texts, so a change to those translations fails here too.
 */
import { expect, test } from 'vitest'
import type { SessionRuntimeActivity } from '../../../shared/types/workspace'
import { summarizeBackgroundActivity } from './background-activity'

type States = Record<string, SessionRuntimeActivity>

test.each<[string, States, string | undefined, string | undefined]>([
  [
    'a failure counts most',
    { a: 'working', b: 'completed', c: 'failed' },
    'a',
    'Stopped with an error in another workspace',
  ],
  [
    'a finished one counts before a working one',
    { b: 'working', c: 'completed' },
    'a',
    'Finished in the background in another workspace',
  ],
  ['the shown workspace speaks for itself', { a: 'failed' }, 'a', undefined],
  ['questions are counted elsewhere', { b: 'needs-approval' }, 'a', undefined],
  [
    'without a shown workspace all count',
    { a: 'working' },
    undefined,
    'Vell is working in another workspace',
  ],
])('%s', (_, states, activeId, label) => {
  // Turns the short table form into full activities. They share one start time, so the outcome can
  // depend only on state and workspace.
  const activities = Object.fromEntries(
    Object.entries(states).map(([id, state]) => [id, { state, since: 0 }]),
  )
  expect(summarizeBackgroundActivity(activities, activeId)?.label).toBe(label)
})
