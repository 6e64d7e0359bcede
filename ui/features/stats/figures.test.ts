/*
 * Checks the arithmetic behind the activity charts on fixed dates. Two helpers build runs of
 * consecutive days, which go through the week padding and the grouping into bars; shade levels and
 * number formats are tested on plain values.
 */
import { expect, test } from 'vitest'
import type { ActivityDay } from '../../../shared/types/sessions'
import { bucketTokens, buildWeeks, formatCompact, formatHour, intensityLevel } from './figures'

/**
 * A date without a time is parsed as midnight UTC, so steps of 24 hours land on midnight again and
 * the first ten characters of the ISO text are the date.
 */
const dates = (first: string, count: number) =>
  Array.from({ length: count }, (_, index) =>
    new Date(Date.parse(first) + index * 86_400_000).toISOString().slice(0, 10),
  )
const days = (tokens: number[], model = 'a'): ActivityDay[] =>
  dates('2026-01-01', tokens.length).map((date, index) => ({
    date,
    messages: 1,
    tokens: tokens[index]!,
    tokensByModel: { [model]: tokens[index]! },
  }))

// The last pair counts the empty cells before the first day and after the last. For the Thursday,
// 4 + 365 + 2 = 371 cells, which is 53 full weeks.
test.each([
  ['a Sunday', '2026-03-29', 7, [0, 0]],
  ['a Saturday', '2026-03-28', 7, [6, 1]],
  ['a Thursday', '2026-01-01', 365, [4, 2]],
])('weeks that begin on %s run from Sunday to Saturday', (_, first, count, padding) => {
  const weeks = buildWeeks(dates(first, count).map((date) => ({ date, count: 1 })))
  expect(new Set(weeks.map(({ length }) => length))).toEqual(new Set([7]))
  const cells = weeks.flat()
  expect([cells.findIndex(Boolean), cells.length - 1 - cells.findLastIndex(Boolean)]).toEqual(
    padding,
  )
  for (const week of weeks) {
    week.forEach((day, row) => {
      if (day) expect(new Date(day.date).getUTCDay()).toBe(row)
    })
  }
})

test.each([
  [0, 8, 0],
  [1, 0, 0],
  [2, 8, 1],
  [3, 8, 2],
  [7, 8, 4],
  [8, 8, 4],
])('%i messages of at most %i have level %i', (count, max, level) => {
  expect(intensityLevel(count, max)).toBe(level)
})

// The last column is the number of days in the final bar. 365 days go into runs of ceil(365 / 26)
// = 15, so 24 full bars leave 5 days for the 25th.
test.each([
  [365, 25, 5],
  [180, 26, 5],
  [90, 23, 2],
  [30, 15, 2],
  [7, 7, 1],
])('%i days of work make %i bars', (count, bars, lastDays) => {
  const buckets = bucketTokens(days(Array(count).fill(10)), 'en')
  expect(buckets).toHaveLength(bars)
  expect(buckets.at(-1)!.total).toBe(lastDays * 10)
})

// The computed key in days makes __proto__ an own property, so it is counted like other model
// names.
test('bars begin with the first use and keep the pauses after it', () => {
  const buckets = bucketTokens(days([0, 0, 5, 0, 7], '__proto__'), 'en')
  expect(buckets.map(({ label, total }) => [label, total])).toEqual([
    ['Jan 3', 5],
    ['Jan 4', 0],
    ['Jan 5', 7],
  ])
  expect(bucketTokens(days([0, 0]), 'en')).toEqual([])
})

test('figures keep to few digits', () => {
  // The unit is chosen before rounding, which is why 999,999 gives 1000.0k and not 1.0M.
  expect([999, 1000, 1500, 999_999, 1_000_000, 2.5e9].map(formatCompact)).toEqual([
    '999',
    '1.0k',
    '1.5k',
    '1000.0k',
    '1.0M',
    '2.5B',
  ])
  // The space before PM can be a narrow no-break one, depending on the locale data, so \s stands
  // for it.
  expect(formatHour(15, 'en')).toMatch(/^3\sPM$/)
})
