/*
 * Pins down the rounding, the cap and the tone limits of the context usage, and the format for
 * thousands.
 */
import { expect, test } from 'vitest'
import { contextPercent, thousands, usagePercent, usageTone } from './figures'

// Tones change just above 60 and 80. The shown number may pass 100, as 123 does, but the bar stops
// there.
test.each([
  [123.4, 123, 100, 'error'],
  [81, 81, 81, 'error'],
  [80, 80, 80, 'warning'],
  [61, 61, 61, 'warning'],
  [60, 60, 60, 'success'],
  [null, 0, 0, 'success'],
])('a context at %s percent', (percent, shown, bar, tone) => {
  const usage = { percent, tokens: null, contextWindow: 200_000 }
  expect(contextPercent(usage)).toBe(shown)
  expect(usagePercent(usage)).toBe(bar)
  expect(usageTone(usagePercent(usage))).toBe(tone)
})

test('token counts are given in thousands', () => {
  expect([thousands(1499), thousands(200_000), thousands(1499, 1)]).toEqual(['1k', '200k', '1.5k'])
})
