import { expect, test } from 'vitest'
import { matchesTokens } from './search-text'

test.each([
  ['', ['x'], true],
  ['api billing', ['Billing', '/work/api'], true],
  ['my-app', ['my app'], true],
  ['my app', ['my.app'], true],
  ['api web', ['Billing', '/work/api'], false],
  ['b a', ['a', null, 'b'], true],
])('"%s" in %o: %s', (query, fields, isMatch) => {
  expect(matchesTokens(query, fields)).toBe(isMatch)
})
