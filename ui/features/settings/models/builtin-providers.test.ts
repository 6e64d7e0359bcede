import { expect, test } from 'vitest'
import { formatTokenCount } from './builtin-providers'

test.each([
  [null, '—'],
  [0, '—'],
  [999, '999'],
  [1150, '1.1K'],
  [1250, '1.3K'],
  [128_000, '128K'],
  [131_072, '131.1K'],
  [999_999, '1000.0K'],
  [1_048_576, '1.0M'],
  [2_000_000, '2M'],
])('%s tokens read as %s', (count, text) => expect(formatTokenCount(count)).toBe(text))
