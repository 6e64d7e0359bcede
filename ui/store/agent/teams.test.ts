import { expect, test } from 'vitest'
import { openStore } from '../testing'

const chainOf = (...tasks: [id: string, status: string][]) => ({
  chain: {
    chainId: tasks[0]![0],
    tasks: tasks.map(([id, status]) => ({ id, owner: 'scout', subject: `task ${id}`, status })),
  },
})

test('an open log knows how its teammate’s task stands', async () => {
  const store = await openStore()
  const shown = () => {
    const { taskId, subject, status } = store.get().teamTranscriptSelection!
    return `${taskId} ${subject} ${status}`
  }
  const { openTeamTranscript, setActiveTeams } = store.get()
  const selection = { runtimeId: 'r1', memberName: 'scout', roleName: '', taskId: '1' }
  await openTeamTranscript({ ...selection, subject: 'task 1', status: 'in_progress' })

  const live = (...tasks: [string, string][]) =>
    setActiveTeams({ r1: { runtimeId: 'r1', members: [], ...chainOf(...tasks) } } as never)
  live(['1', 'completed'])
  expect(shown()).toBe('1 task 1 completed')
  live(['2', 'in_progress'])
  expect(shown()).toBe('2 task 2 in_progress')
  live(['2', 'completed'], ['3', 'in_progress'])
  expect(shown()).toBe('3 task 3 in_progress')
  live(['2', 'completed'], ['3', 'completed'])
  setActiveTeams({})
  expect(shown()).toBe('3 task 3 completed')
})
