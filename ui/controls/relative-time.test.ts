import { expect, test } from 'vitest'
import { formatRelativeTime } from './relative-time'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const NOW = new Date(2024, 2, 1, 12).getTime()

test.each([
  [-HOUR, 'just now'],
  [44_999, 'just now'],
  [45_000, '1 minute ago'],
  [2 * MINUTE - 1, '1 minute ago'],
  [2 * MINUTE, '2 minutes ago'],
  [HOUR, '1 hour ago'],
  [DAY - 1, '23 hours ago'],
  [DAY, 'yesterday'],
  [30 * DAY - 1, '29 days ago'],
  [30 * DAY, 'Jan 31, 2024'],
])('%i ms ago reads as "%s"', (elapsed, text) => {
  expect(formatRelativeTime(NOW - elapsed, NOW)).toBe(text)
})
