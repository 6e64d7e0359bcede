/*
 * Checks how a session gets its title, how its preview is found by path and when a list counts as
 * having mixed agents.
 */
import { expect, test } from 'vitest'
import { findSessionPreview, getSessionTitle, hasMixedSessionEngines } from './labels'

test.each([
  [' Release ', 'a preview', 'x', 'Release'],
  [' ', ' fix the build ', 'x', 'fix the build'],
  [null, null, '2024-01-31T09-05-07-123Z_x', '2024-01-31 09:05:07'],
  [null, undefined, 'x2024-01-31T09-05-07', 'x2024-01-31T'],
  [null, '', 'abc', 'abc'],
])('%o, %o, %s is titled %s', (name, preview, sessionId, title) => {
  expect(getSessionTitle(name, sessionId, preview)).toBe(title)
})

test('a session is found by its file, however the path is written', () => {
  const sessions = [
    { path: '/s/a.jsonl', preview: 'one' },
    { path: '/s/b.jsonl', preview: null },
  ]
  // A trailing slash makes no difference. A session without a preview, an unknown file and no file
  // at all give null alike.
  const found = ['/s/a.jsonl/', '/s/b.jsonl', '/s/c.jsonl', null]
  expect(found.map((file) => findSessionPreview(sessions, file))).toEqual(['one', null, null, null])
})

test('agents are mixed when two are named', () => {
  // Entries without an agent do not count as another one.
  expect(hasMixedSessionEngines([{ engine: 'vell' }, {}, { engine: 'vell' }])).toBe(false)
  expect(hasMixedSessionEngines([{}, { engine: 'vell' }, { engine: 'qor' }])).toBe(true)
})
