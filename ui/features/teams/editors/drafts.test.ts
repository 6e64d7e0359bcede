import { expect, test } from 'vitest'
import { modelGroups } from './role-draft'
import { withMoved } from './squad-draft'

const CONFIGURED = [
  { provider: 'one', id: 'swift' },
  { provider: 'two', id: 'team/deep' },
  { provider: 'one', id: 'slow' },
]

test.each([
  ['none chosen', CONFIGURED, null, 'one: one/swift one/slow, two: two/team/deep'],
  ['a known one', CONFIGURED, 'two/team/deep', 'one: one/swift one/slow, two: two/team/deep'],
  ['an unknown one', CONFIGURED, 'one/x', 'one: one/x? one/swift one/slow, two: two/team/deep'],
  [
    'without a provider',
    CONFIGURED,
    'slow',
    'one: one/swift one/slow, two: two/team/deep, : slow?',
  ],
  ['an odd one', [], '/x', ': /x?'],
])('the models to choose from, %s', (_, configured, chosen, expected) => {
  const shown = modelGroups(configured, chosen).map(({ provider, models }) => {
    const values = models.map(({ value, isConfigured }) => (isConfigured ? value : `${value}?`))
    return `${provider}: ${values.join(' ')}`
  })
  expect(shown.join(', ')).toBe(expected)
})

test.each([
  [0, 1, 'bac'],
  [2, 0, 'cab'],
  [0, -1, 'abc'],
  [2, 3, 'abc'],
])('moving %i to %i', (from, to, expected) => {
  expect(withMoved([...'abc'], from, to).join('')).toBe(expected)
})
