import { expect, test } from 'vitest'
import { formatDuration } from './durations'

test.each([
  [999, '999ms'],
  [1000, '1.0s'],
  [59_999, '60.0s'],
  [60_000, '1m 0s'],
  [125_500, '2m 5s'],
])('%i ms read %s', (ms, text) => {
  expect(formatDuration(ms)).toBe(text)
})
