import type { FloorPoint, RoomSeat } from './types'

export const TEAM_ROOM = {
  halfWidth: 6,
  halfDepth: 4.5,
  wallHeight: 2.6,
  /** In the middle of the east wall. */
  door: { width: 2.4 },
  accent: '#5cc8ff',
  accentSoft: '#8fd8ff',
}

export const HEAD_SEAT: RoomSeat = {
  key: 'head',
  kind: 'head',
  desk: { u: -3.7, v: -2.6 },
  spot: { u: -3.7, v: -3.5 },
  facing: 1,
}

/** The middles of the two blocks of desks. */
export const PODS: FloorPoint[] = [
  { u: -0.2, v: -1.4 },
  { u: -0.2, v: 2 },
]
const DESK_STEP = 1.6

function podSeats(): RoomSeat[] {
  return PODS.flatMap((pod, index) =>
    [1, 2, 3].flatMap((column) =>
      ([1, -1] as const).map((facing): RoomSeat => {
        const u = pod.u + (column - 2) * DESK_STEP
        return {
          key: `pod${index + 1}-${facing === 1 ? 'n' : 's'}${column}`,
          kind: 'desk',
          desk: { u, v: pod.v - 0.45 * facing },
          spot: { u, v: pod.v - 1.45 * facing },
          facing,
        }
      }),
    ),
  )
}

/** In the order in which they are taken. */
export const DESK_SEATS = [HEAD_SEAT, ...podSeats()]

const STANDING_SPOTS: FloorPoint[] = [
  { u: 4.5, v: -2.6 },
  { u: 4.5, v: -1.4 },
  { u: 4.5, v: 1.4 },
  { u: 4.5, v: 2.6 },
  { u: 3.2, v: 3.6 },
  { u: 1.8, v: 3.6 },
  { u: 0.4, v: 3.6 },
  { u: -1, v: 3.6 },
]

export function seatAt(index: number): RoomSeat {
  const desk = DESK_SEATS[index]
  if (desk) return desk
  const spot = STANDING_SPOTS[(index - DESK_SEATS.length) % STANDING_SPOTS.length]!
  return { key: `standing-${index}`, kind: 'standing', desk: spot, spot, facing: 1 }
}

export type WallName = 'east' | 'north' | 'south' | 'west'

/** The two walls between the room and a camera in that direction: 0 is south, a quarter turn east. */
export function nearWalls(azimuth: number): WallName[] {
  const along = (value: number) => (Math.abs(value) < 1e-9 ? 0 : value)
  const east = along(Math.sin(azimuth))
  const south = along(Math.cos(azimuth))
  const scores: [WallName, number][] = [
    ['east', east],
    ['north', -south],
    ['south', south],
    ['west', -east],
  ]
  return scores
    .sort(([, a], [, b]) => b - a)
    .slice(0, 2)
    .map(([name]) => name)
}
