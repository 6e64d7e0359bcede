/*
 * Checks the two orderings of versions: whether one is newer than another, prereleases and short
 * forms included, and how folder names sort.
 */
import { expect, test } from 'vitest'
import { compareVersionsDesc, isNewerVersion } from './versions'

test.each([
  ['1.2.0', '1.2.0-rc.1', true],
  ['1.2.0-rc.10', '1.2.0-rc.9', true],
  ['1.2.0-alpha', '1.2.0-alpha.1', false],
  ['1.2.0-beta', '1.2.0-1', true],
  ['2', '1.9.9', true],
  ['1.2', 'v1.2.0', false],
  ['v1.0.0-alpha-2', '1.0.0-alpha-1', true],
])('%s newer than %s: %s', (latest, current, expected) => {
  expect(isNewerVersion(latest, current)).toBe(expected)
  // Only a true case is turned round, since equal versions such as `1.2` and `v1.2.0` are false
  // both ways.
  if (expected) expect(isNewerVersion(current, latest)).toBe(false)
})

test('folders are sorted newest first', () => {
  expect(['v9.0.0', 'v20.11.1', 'v18.20.0'].sort(compareVersionsDesc)).toEqual([
    'v20.11.1',
    'v18.20.0',
    'v9.0.0',
  ])
})
