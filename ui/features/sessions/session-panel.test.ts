import { expect, test } from 'vitest'
import { tEnglish } from '../../../shared/i18n'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { getSessionMenuPosition } from './entry-menu'
import { findSessions, groupSessions } from './find-sessions'
import { formatShortRelativeTime } from './short-relative-time'

const entry = (sessionId: string, projectPath: string, lastModified: number, name?: string) =>
  ({
    sessionId,
    projectPath,
    lastModified,
    name: name ?? null,
    preview: 'Hidden words',
    projectName: projectPath.slice(1),
    path: `/store/${sessionId}.jsonl`,
  }) as SessionListEntry

const LIST = [
  entry('a', '/one', 5),
  entry('b', '/two', 9, 'Fix the Login'),
  entry('c', '/one/', 4),
  entry('d', '', 3),
  entry('e', '/one', 8),
]
const shape = (groups: ReturnType<typeof groupSessions>) =>
  groups.map(({ key, sessions }) => `${key}: ${sessions.map(({ sessionId }) => sessionId)}`)

test('projects come by their newest session, one for each spelling of a folder', () => {
  expect(shape(groupSessions(LIST, { hidden: {} }))).toEqual([
    '/two: b',
    '/one: a,e',
    '/one/: c',
    'unknown: d',
  ])
  expect(shape(groupSessions(LIST, { hidden: { a: 1 }, onlyIn: '/one' }))).toEqual([
    '/one: e',
    '/one/: c',
  ])
  expect(groupSessions(LIST, { hidden: null, onlyIn: null })).toEqual([])
})

test.each([
  ['  ', 4],
  ['LOGIN', 1],
  ['e log', 1],
  [' login', 1],
  [' fix', 0],
  ['one', 2],
  ['hidden', 0],
])('searching for "%s" leaves %i projects', (query, count) => {
  expect(findSessions(groupSessions(LIST, { hidden: null }), query)).toHaveLength(count)
})

test.each([
  [996, 650, 1000, 842, 580],
  [500, 100, 1000, 350, 106],
  [150, 100, 160, 8, 106],
])('the menu of a button ending at %i, %i stays in the window', (right, bottom, width, x, y) => {
  const position = getSessionMenuPosition({
    triggerRect: { right, bottom },
    menuWidth: 150,
    menuHeight: 112,
    viewportWidth: width,
    viewportHeight: 700,
  })
  expect(position).toEqual({ x, y })
})

test.each([
  [-5, 'just now'],
  [59.9, 'just now'],
  [60, '1m ago'],
  [3599, '59m ago'],
  [86_399, '23h ago'],
  [7 * 86_400 - 1, '6d ago'],
  [7 * 86_400, '3/3/2026'],
])('%d seconds ago is "%s"', (seconds, text) => {
  const now = new Date(2026, 2, 10, 12).getTime()
  expect(formatShortRelativeTime(now - seconds * 1000, tEnglish, 'en', now)).toBe(text)
})
