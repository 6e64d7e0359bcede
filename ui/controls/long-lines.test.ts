import { expect, test } from 'vitest'
import { wrapFor } from './long-lines'

const long = 'a'.repeat(100_001)

test.each([
  ['', 'soft'],
  ['a\n'.repeat(200_000), 'soft'],
  [long, 'off'],
  [`a\n${long}\na`, 'off'],
  [`a\n${long}`, 'off'],
])('only a text with a line of great length is not wrapped (%#)', (text, wrap) => {
  expect(wrapFor(text)).toBe(wrap)
})
