import { expect, test } from 'vitest'
import { buildPlanningPrompt } from '../../shared/planning-prompt'
import type { ChatMessage } from '../model/messages/types'
import { forkPointForUserMessage } from '../model/sessions/fork-points'
import { buildLineageTree } from '../model/sessions/lineage'

test('fork points are matched from the end, by the words of the user', () => {
  const messages = ['first', 'second', 'third'].map(
    (content, index): ChatMessage => ({ id: `${index}`, role: 'user', content, timestamp: 1 }),
  )
  const points = [
    { entryId: 'b', text: buildPlanningPrompt('second') },
    { entryId: 'c', text: 'changed' },
  ]
  const found = messages.map(({ id }) => forkPointForUserMessage(messages, id, points)?.entryId)
  expect(found).toEqual([undefined, 'b', undefined])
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
  expect(tree.map(({ path }) => path)).toEqual(['/a', '/own', '/c'])
  expect(tree[0]?.children.map(({ path }) => path)).toEqual(['/b'])
})
