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
  ['a prompt that comes back with the words it took', '^', 'one', 'one|', 'one two'],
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

test.each([
  ['', 'one', 'one'],
  ['before sunday', 'please', 'before sunday please'],
  ['so.', 'please', 'so. please'],
  ['so.\n', 'please', 'so.\nplease'],
  ['see (', 'one', 'see (one'],
  ['say "', 'one', 'say "one'],
  ['say "no"', 'one', 'say "no" one'],
  ['„Nein“', 'eins', '„Nein“ eins'],
  ['« ', 'un', '« un'],
  ['修复登录。', '然后测试', '修复登录。然后测试'],
  ['“好”', '然后', '“好”然后'],
  ['テスト！', 'データ', 'テスト！データ'],
  ['修复', 'login', '修复 login'],
  ['Fix it.', '然后', 'Fix it. 然后'],
  ['고쳐', '주세요', '고쳐 주세요'],
])('at the end of %j, %j gives %j', (value, transcript, expected) => {
  const words = newWords({ value, end: value.length, written: 0 }, transcript)
  expect(value + words).toBe(expected)
})
