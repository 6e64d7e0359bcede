/*
 * Checks how sessions are grouped by project, named, ordered and limited. A small factory builds
 * the entries, so each test states only the id, path, time and name that matter to it.
 */
import { expect, test } from 'vitest'
import type { SessionListEntry } from '../../../shared/types/sessions'
import { groupRecentSessions, recentInProject } from './session-groups'

/**
 * The project name is empty by default, which makes the group fall back to the last part of its
 * path.
 */
const session = (
  sessionId: string,
  projectPath: string,
  lastModified: number,
  projectName = '',
): SessionListEntry => ({
  path: `/sessions/${sessionId}.jsonl`,
  sessionId,
  engine: 'vell',
  name: null,
  preview: null,
  contentState: 'non-empty',
  lastModified,
  projectPath,
  projectName,
})

// The groups come out by their newest session: 9, 5, 3. Meadow keeps the spelling of its first
// entry, with the slash, but takes its trimmed name from 'c', the newest.
test('a project is one group however its path is spelled, named after its newest session', () => {
  const groups = groupRecentSessions([
    session('a', '/code/meadow/', 1, 'Old name'),
    session('b', '', 5),
    session('c', '/code/meadow', 9, ' Meadow '),
    session('d', '/code/garden', 3),
  ])
  expect(
    groups.map(({ projectPath, projectName, sessions }) => [
      projectPath,
      projectName,
      sessions.map(({ sessionId }) => sessionId).join(),
    ]),
  ).toEqual([
    ['/code/meadow/', 'Meadow', 'c,a'],
    ['unknown', 'unknown', 'b'],
    ['/code/garden', 'garden', 'd'],
  ])
})

test('twelve projects with twelve sessions each are enough', () => {
  // Gives 13 projects 20 sessions each, with the index as the time. The newest of /p0 is 247,
  // while the others reach 248 to 259, so /p0 is the one dropped.
  const entries = Array.from({ length: 13 * 20 }, (_, i) => session(`${i}`, `/p${i % 13}`, i))
  const groups = groupRecentSessions(entries)
  expect(groups.map(({ projectPath }) => projectPath)).not.toContain('/p0')
  expect(groups).toHaveLength(12)
  expect(groups.every(({ sessions }) => sessions.length === 12)).toBe(true)
  // The newest session of /p3 is 250 and each older one is 13 less, so the twelve kept run from
  // 250 down to 107. The trailing slash must not matter.
  expect(recentInProject(entries, '/p3/').map(({ lastModified }) => lastModified)).toEqual(
    Array.from({ length: 12 }, (_, i) => 250 - i * 13),
  )
})
