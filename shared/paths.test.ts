import { expect, test } from 'vitest'
import { baseName, pathGroupKey, pathsEqual } from './paths'

test.each([
  ['C:\\Work\\', 'c:\\work', true, true],
  ['/work/', '/work', false, true],
  ['/Work', '/work', false, false],
  ['/', '', false, true],
  ['/a/./b', '/a/b', false, false],
])('%s against %s, folding case: %s', (a, b, fold, equal) => {
  expect(pathsEqual(a, b, fold)).toBe(equal)
})

test('an all-separator path keeps a linear cost', () => {
  expect(pathGroupKey(`${'/'.repeat(200_000)}x`, false)).toHaveLength(200_001)
})

test.each([
  ['/home/me/code/', 'code'],
  ['C:\\work\\app', 'app'],
  ['///', '///'],
])('the last part of %s is %s', (folder, name) => {
  expect(baseName(folder)).toBe(name)
})
