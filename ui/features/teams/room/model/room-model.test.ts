import { expect, test } from 'vitest'
import type { TeamSnapshot, TeamSquadsReport } from '../../../../../shared/types/teams'
import { avatarFor } from './avatar'
import { DESK_SEATS, nearWalls } from './floor-plan'
import { buildRoom, handoffPair } from './room-model'
import { dashboardRoom, dashboardTeamOptions, resolveDashboardOption } from './shown-team'
import type { RoomMember, RoomStage } from './types'

const member = (owner: string, status: RoomMember['status'] = 'running', roleName = owner) => ({
  owner,
  roleName,
  status,
})
const chain = (...stages: [owner: string, status: RoomStage['status']][]): RoomStage[] =>
  stages.map(([owner, status], index) => ({ id: String(index + 1), owner, subject: '', status }))

test('members take the desks in order, and who finds none stands by the door', () => {
  const { agents, standing } = buildRoom(
    Array.from({ length: 22 }, (_, index) => member(`m${index}`)),
    [],
  )
  expect(standing).toBe(9)
  expect(agents.slice(0, 13).map(({ seat }) => seat)).toEqual(DESK_SEATS)
  expect(agents[2]!.seat).toMatchObject({ key: 'pod1-s1', spot: { u: -1.8 }, facing: -1 })
  expect(agents[13]!.seat).toMatchObject({ key: 'standing-13', spot: { u: 4.5, v: -2.6 } })
  expect(agents[21]!.seat.spot).toEqual(agents[13]!.seat.spot)
})

test('trouble shows before work, and a nameless role by its owner', () => {
  const members = [
    member('a', 'error'),
    member('b', 'starting'),
    member('c', 'running', '  '),
    member('d'),
    member('e'),
  ]
  const stages = chain(
    ['a', 'in_progress'],
    ['b', 'in_progress'],
    ['c', 'in_progress'],
    ['d', 'completed'],
  )
  const { agents, progress } = buildRoom(members, stages)
  expect(agents.map(({ state }) => state)).toEqual(['error', 'waiting', 'working', 'done', 'idle'])
  expect(agents[2]!.roleName).toBe('c')
  expect(progress).toEqual({ done: 1, total: 4, running: true })
})

test('of several tasks a teammate shows the one at hand', () => {
  const shown = (...statuses: RoomStage['status'][]) => {
    const stages = chain(...statuses.map((status): [string, typeof status] => ['a', status]))
    const [agent] = buildRoom([member('a')], stages).agents
    return `${agent!.stage!.id} ${agent!.state}`
  }
  expect(shown('completed', 'pending', 'in_progress')).toBe('3 working')
  expect(shown('completed', 'pending', 'pending')).toBe('2 idle')
  expect(shown('completed', 'completed')).toBe('2 done')
})

test('a stage is handed on from the owner of the one before', () => {
  expect(handoffPair(chain(['a', 'completed'], ['b', 'in_progress'], ['c', 'pending']))).toEqual({
    from: 'a',
    to: 'b',
    taskId: '2',
  })
  expect(handoffPair(chain(['a', 'in_progress'], ['b', 'pending']))).toBeNull()
  expect(handoffPair(chain(['a', 'completed'], ['a', 'in_progress']))).toBeNull()
  expect(handoffPair(chain(['a', 'completed'], ['b', 'completed']))).toBeNull()
})

test.each([
  [0, ['south', 'east']],
  [Math.PI / 2, ['east', 'north']],
  [Math.PI, ['north', 'east']],
  [-Math.PI / 2, ['west', 'north']],
])('the walls near a camera at %f', (azimuth, walls) => {
  expect(nearWalls(azimuth)).toEqual(walls)
})

test('the same owner always looks the same', () => {
  expect(avatarFor('abc')).toEqual({
    hair: '#3a7bd5',
    shirt: '#3d4658',
    skin: '#eec39a',
    hairStyle: 1,
  })
})

test('the running team shows by itself, a saved one only when it is chosen', () => {
  const squads = [
    { id: 'one', name: 'One', members: [{ roleId: 'r' }, { roleId: 'r' }] },
    { id: 'two', name: 'Two', members: [{ roleId: 'gone' }] },
  ]
  const report = { squads, roles: [{ id: 'r', name: 'Role' }] } as unknown as TeamSquadsReport
  const live = {
    squadId: 'two',
    squadName: 'Second',
    members: [{ name: 'x', roleId: 'gone', roleName: 'X', status: 'running' }],
    chain: null,
  } as unknown as TeamSnapshot

  const saved = dashboardTeamOptions(null, report)
  expect(resolveDashboardOption(saved, null)).toBeNull()
  expect(saved[1]!.members).toEqual([{ roleId: 'gone', roleName: 'gone' }])
  const preview = dashboardRoom(resolveDashboardOption(saved, 'one'), null)
  expect(preview.members.map(({ owner }) => owner)).toEqual(['r#0', 'r#1'])
  expect(preview.live).toBe(false)

  const options = dashboardTeamOptions(live, report)
  expect(options.map(({ name }) => name)).toEqual(['Second', 'One'])
  expect(dashboardRoom(resolveDashboardOption(options, 'deleted'), live)).toMatchObject({
    live: true,
    members: [{ owner: 'x', roleName: 'X' }],
  })
})
