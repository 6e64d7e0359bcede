import { expect, test } from 'vitest'
import { followEdit, newWords } from './dictated-stretch'

// "^" is where the dictation stands, "|" the caret after the edit.
test.each([
  ['nothing dictated yet', 'ab^cd', '', 'ab|cd', 'abone twocd'],
  ['typing before the first words', '^', '', 'so |', 'so one two'],
  ['typing in front', 'one^', 'one', 'so |one', 'so one two'],
  ['typing right behind', 'one^', 'one', 'one!|', 'one two!'],
  ['typing behind what ends alike', 'one^', 'one', 'onee|', 'one twoe'],
  ['typing in front what begins alike', 'one^', 'one', 'one |one', 'one one two'],
  ['deleting in front', 'so one^!', 'one', '|one!', 'one two!'],
  ['correcting a dictated word', 'one^!', 'one', 'won|!', 'won two!'],
  ['deleting across its end', 'a one^ b c', 'one', 'a o| c', 'a o two c'],
  ['deleting everything', 'a one^ b', 'one', '|', 'two'],
])('the next words find their place after %s', (_, before, written, edited, expected) => {
  const stretch = {
    value: before.replace('^', ''),
    end: before.indexOf('^'),
    written: written.length,
  }
  const moved = followEdit(stretch, edited.replace('|', ''), edited.indexOf('|'))
  const { value, end } = moved
  expect(value.slice(0, end) + newWords(moved, 'one two') + value.slice(end)).toBe(expected)
})
