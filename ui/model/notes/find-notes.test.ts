import { expect, test } from 'vitest'
import type { Note } from '../../../shared/types/sessions'
import { findNotes, notesOf, parseTags } from './find-notes'

const note = (id: string, fields: Partial<Note> = {}): Note => ({
  id,
  title: '',
  body: '',
  tags: [],
  scope: 'global',
  createdAt: 0,
  updatedAt: 0,
  ...fields,
})

test('only global notes and those of the workspace apply', () => {
  const notes = [note('a'), note('b', { scope: 'w1' }), note('c', { scope: 'w2' })]
  expect(notesOf(notes, 'w1').map(({ id }) => id)).toEqual(['a', 'b'])
  expect(notesOf(notes, undefined).map(({ id }) => id)).toEqual(['a'])
})

test.each([
  ['', 'newest title body tag'],
  [' Review ', 'title body tag'],
  ['nothing', ''],
])('a search for %j finds %s', (query, expected) => {
  const notes = [
    note('title', { title: 'review it' }),
    note('body', { body: 'Do a REVIEW.' }),
    note('tag', { tags: ['code-reviews'] }),
    note('newest', { updatedAt: 1 }),
  ]
  expect(
    findNotes(notes, query)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(expected)
})

test('tags lose capitals, their sign and repeats', () => {
  expect(parseTags(' #Idea, idea  ##two,,x ')).toEqual(['idea', '#two', 'x'])
})
