/*
 * Checks how chat prompts are matched to saved fork points and how sessions are arranged by the
 * session they were forked from.
 */
import { expect, test } from 'vitest'
import { buildPlanningPrompt } from '../../../shared/prompts/planning-prompt'
import type { ChatMessage } from '../../model/messages/types'
import { forkPointForUserMessage } from '../../model/sessions/fork-points'
import { buildLineageTree } from '../../model/sessions/lineage'

// In the first case the saved text is a planning prompt built around the words of the second
// message, and it still matches; the edited text matches none. In the second, two prompts face
// three equal saved ones and take the last two, 1 and 2. In the third, a prompt that was not saved
// gets nothing without shifting its neighbours.
test.each([
  {
    prompts: ['first', 'second', 'third'],
    saved: [buildPlanningPrompt('second'), 'changed'],
    found: [undefined, 0, undefined],
  },
  { prompts: ['go on', 'go on'], saved: ['go on', 'go on', 'go on'], found: [1, 2] },
  { prompts: ['first', 'refused', 'third'], saved: ['first', 'third'], found: [0, undefined, 1] },
])('fork points of $prompts are matched from the end, by the words of the user', (given) => {
  // All messages share one timestamp, so the time cannot help the matching.
  const messages = given.prompts.map(
    (content, index): ChatMessage => ({ id: `${index}`, role: 'user', content, timestamp: 1 }),
  )
  const points = given.saved.map((text, index) => ({ entryId: `${index}`, text }))
  const found = messages.map(({ id }) => forkPointForUserMessage(messages, id, points))
  // An undefined index becomes -1, which finds no point and so turns into the expected null.
  expect(found).toEqual(given.found.map((index) => points[index ?? -1] ?? null))
})

test('sessions stand below the one they were forked from', () => {
  const session = (path: string, parentPath: string | null) => ({
    sessionId: path,
    path,
    name: null,
    preview: null,
    parentPath,
    cwd: null,
  })
  const tree = buildLineageTree([
    session('/b', '/a/'),
    session('/a', null),
    session('/own', '/own/'),
    session('/c', '/unknown'),
  ])
  // A session that names itself or an unknown parent stands at the top level, in the order given.
  expect(tree.map(({ path }) => path)).toEqual(['/a', '/own', '/c'])
  expect(tree[0]?.children.map(({ path }) => path)).toEqual(['/b'])
})
