import { expect, test } from 'vitest'
import type { SubagentTask } from '../../../../shared/types/workflows'
import { stripSubagentTasks } from '../../../model/tasks/tasks'
import { formatSubagentDuration, formatSubagentTokens, wholeSeconds } from '../../subagents/format'
import { subagentStatusLines } from './subagent-status-lines'
import { turnActivity } from './turn-activity'

test.each([
  [0, ''],
  [450, '450ms'],
  [12_345, '12.3s'],
  [60_000, '1m0s'],
  [125_000, '2m5s'],
])('%i ms read %j', (ms, text) => {
  expect(formatSubagentDuration(ms)).toBe(text)
})

test.each([
  [0, ''],
  [999, '999'],
  [1234, '1.2k'],
  [9960, '10.0k'],
  [12_500, '13k'],
])('%i tokens read %j', (tokens, text) => {
  expect(formatSubagentTokens(tokens)).toBe(text)
})

test('an agent has gone silent after half a minute, unless a tool is at work', () => {
  const times = { startedAt: 1000, lastEventAt: 5000 }
  expect(turnActivity(35_000, times, false)).toEqual({
    elapsed: 34_000,
    silent: 30_000,
    isStalled: true,
  })
  expect(turnActivity(34_999, times, false).isStalled).toBe(false)
  expect(turnActivity(900_000, times, true).isStalled).toBe(false)
  expect(turnActivity(0, times, false)).toEqual({ elapsed: 0, silent: 0, isStalled: false })
  expect(formatSubagentDuration(wholeSeconds(59_900))).toBe('59.0s')
})

test('the subagents of a turn are the new ones and those still at work', () => {
  const task = (id: string, status: SubagentTask['status']) => ({ id, status }) as SubagentTask
  const tasks = [task('old', 'done'), task('long', 'running'), task('new', 'failed')]
  const shown = stripSubagentTasks(tasks, new Set(['old', 'long']))
  expect(shown.map(({ id }) => id)).toEqual(['long', 'new'])
  const statuses = {
    'subagents-edit': '\u001b[31mtwo\u001b[0m',
    'subagent-slash': 'one',
    other: '3',
  }
  expect(subagentStatusLines(statuses)).toEqual(['one', 'two'])
})
