import { expect, test } from 'vitest'
import { findMatches } from './find-matches'

test.each([
  ['One one ONE', 'oNe', ['One', 'one', 'ONE']],
  ['aaa', 'aa', ['aa']],
  ['İstanbul İİ istanbul', 'stan', ['stan', 'stan']],
  ['İx', 'i', ['İ']],
  ['a b', ' ', [' ']],
  ['ISPARTA, İstem', 'ıs', ['IS', 'İs']],
  ['a cafe\u0301 b', 'caf\u00e9', ['cafe\u0301']],
  [`x ${'한글'.normalize('NFD')} 글`, '글', ['글'.normalize('NFD'), '글']],
  ['text', '', []],
])('in %j the query %j finds %j', (text, query, expected) => {
  expect(findMatches(text, query).map(({ start, end }) => text.slice(start, end))).toEqual(expected)
})
