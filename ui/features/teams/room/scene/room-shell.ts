/*
 * Puts the fixed part of the room together: floor, walls, desks with their chairs, plants and the
 * other furniture, all under one group. `buildRoom` takes places from the floor plan and colours
 * from the palette, and draws geometries and most materials from the shared stock. It returns the
 * walls and the bulb separately, since these change while the scene runs. The top of the floor is
 * height 0, and everything else is measured from there. Whoever drops the room has to call its
 * `dispose` before forgetting the group.
 */
import { Group, InstancedMesh, type Mesh, type MeshStandardMaterial } from 'three'
import { DESK_SEATS, HEAD_SEAT, PODS, TEAM_ROOM, type WallName } from '../model/floor-plan'
import { buildChair, buildDesk, buildHeadDesk } from './desks'
import { buildCoffee, buildDoor, buildRack, buildWhiteboard } from './furniture'
import { boxAt, floorDecal, type Parts, withoutShadows } from './parts'
import { buildMoneyTree } from './plant'

const ROOM_GEOMETRY = {
  width: 2 * TEAM_ROOM.halfWidth,
  depth: 2 * TEAM_ROOM.halfDepth,
  wallHeight: TEAM_ROOM.wallHeight,
  wallThickness: 0.14,
  /** The plinth: its height, and how much wider than the room it is. */
  baseDrop: 0.5,
  baseMargin: 0.5,
}

const PLANTS = [
  { u: -5.25, v: -3.55, scale: 1.15 },
  { u: -5.25, v: 3.6, scale: 0.95 },
  { u: 5.15, v: -3.6, scale: 1.05 },
  { u: 5.2, v: 3.55, scale: 1 },
]

export interface Wall {
  group: Group
  /** Its own, so that it can fade alone. */
  material: MeshStandardMaterial
}

export interface BuiltRoom {
  group: Group
  walls: Record<WallName, Wall>
  andonBulb: Mesh
  /** Releases what this room doesn't share with the next one. */
  dispose(): void
}

export function buildRoom(parts: Parts): BuiltRoom {
  const walls = buildWalls(parts)
  const { doorGroup, andonBulb } = buildDoor(parts)
  const group = new Group().add(
    ...buildFloor(parts),
    ...Object.values(walls).map((wall) => wall.group),
    ...DESK_SEATS.flatMap((seat) => [
      buildChair(seat, parts),
      seat.kind === 'head' ? buildHeadDesk(seat, parts) : buildDesk(seat, parts),
    ]),
    ...buildDividers(parts),
    buildWhiteboard(parts),
    buildRack(parts, 3.4),
    buildRack(parts, 4.4),
    ...PLANTS.map((place) => buildMoneyTree(place, parts)),
    buildCoffee(parts),
    doorGroup,
  )
  return {
    group,
    walls,
    andonBulb,
    dispose() {
      // Only the wall materials are copies made for this room. The other materials and the
      // geometries belong to the stock and may be in use elsewhere.
      for (const { material } of Object.values(walls)) material.dispose()
      // The plants hold instanced meshes, whose matrices are buffers of their own that releasing
      // the stock wouldn't free.
      group.traverse((part) => {
        if (part instanceof InstancedMesh) part.dispose()
      })
    },
  }
}

function buildFloor({ palette, materials, geometries }: Parts): Mesh[] {
  const { width, depth, baseDrop, baseMargin } = ROOM_GEOMETRY
  // From -0.1 up to 0, so that whatever stands on the floor can use 0 as its base.
  const slab = boxAt(geometries, materials.solid(palette.floor, { roughness: 0.95 }), {
    u: 0,
    v: 0,
    width,
    height: 0.1,
    depth,
    floorY: -0.1,
  })
  slab.castShadow = false
  // Its top meets the underside of the slab: with a drop of 0.5 the middle is at -0.35, and it
  // reaches from -0.6 to -0.1.
  const plinth = boxAt(geometries, materials.solid(palette.base, { roughness: 0.9 }), {
    u: 0,
    v: 0,
    width: width + baseMargin,
    height: baseDrop,
    depth: depth + baseMargin,
    y: -0.1 - baseDrop / 2,
  })
  const rug = (opacity: number, place: Parameters<typeof floorDecal>[2]) =>
    floorDecal(geometries, materials.decal(palette.accent, opacity), place)
  // Each layer lies a little above the slab, since a plane at the same height would flicker
  // against it. The pods go up by 0.001 each, the first at 0.016 and the second at 0.017, so no
  // two of them share a plane either.
  return [
    slab,
    plinth,
    rug(0.1, { u: 0, v: 0, width: width - 0.6, depth: depth - 0.6, y: 0.012 }),
    ...PODS.map((pod, index) =>
      rug(0.18, { ...pod, width: 5.2, depth: 3, y: 0.016 + 0.001 * index }),
    ),
    rug(0.16, { ...HEAD_SEAT.desk, width: 2.6, depth: 1.6, y: 0.02 }),
  ]
}

function buildDividers({ palette, materials, geometries }: Parts): Mesh[] {
  const panel = materials.solid(palette.deskEdge)
  const strip = materials.glow(palette.accent, 0.6)
  return PODS.flatMap((pod) => [
    boxAt(geometries, panel, { ...pod, width: 4.4, height: 0.3, depth: 0.05, floorY: 0.72 }),
    withoutShadows(
      boxAt(geometries, strip, { ...pod, width: 4, height: 0.02, depth: 0.02, y: 0.88 }),
    ),
  ])
}

function buildWalls(parts: Parts): Record<WallName, Wall> {
  const { width, depth, wallHeight, wallThickness } = ROOM_GEOMETRY
  // The middle line of a wall lies half its thickness outside the floor, which puts its inner face
  // exactly on the floor's edge. The same lines serve as the ends of the walls, so neighbours
  // overlap at the corners.
  const u = (width + wallThickness) / 2
  const v = (depth + wallThickness) / 2
  const halfDoor = TEAM_ROOM.door.width / 2
  // Two pieces leave a gap as wide as the door, centred on v = 0.
  const east = buildWall(parts, 'v', u, [
    [-v, -halfDoor],
    [halfDoor, v],
  ])
  const headerHeight = 0.36
  // Closes the gap above the door. It uses the wall's own material and group, so it fades and
  // disappears together with the rest of the east wall.
  east.group.add(
    withoutShadows(
      boxAt(parts.geometries, east.material, {
        u,
        v: 0,
        width: wallThickness,
        height: headerHeight,
        depth: 2 * halfDoor,
        floorY: wallHeight - headerHeight,
      }),
    ),
  )
  return {
    north: buildWall(parts, 'u', -v, [[-u, u]]),
    south: buildWall(parts, 'u', v, [[-u, u]]),
    west: buildWall(parts, 'v', -u, [[-v, v]]),
    east,
  }
}

/** Along one axis, at a place on the other. */
function buildWall(
  { palette, materials, geometries }: Parts,
  axis: 'u' | 'v',
  at: number,
  segments: [from: number, to: number][],
): Wall {
  const { wallHeight, wallThickness } = ROOM_GEOMETRY
  // The stock hands the same material to everyone who asks for this colour and roughness. Without
  // the copy, fading one wall would fade all four. `transparent` has to be on for the opacity to
  // show.
  const material = materials.solid(palette.wall, { roughness: 0.95 }).clone()
  material.transparent = true
  const baseboard = materials.solid(palette.baseboard)
  const group = new Group()
  for (const [from, to] of segments) {
    const middle = (from + to) / 2
    const length = to - from
    // Swaps width and depth to suit the axis, so the pieces below are described only once.
    // Baseboard and top edge are 0.16 thick against 0.14 for the wall, and so stand out by 0.01 on
    // either side instead of sharing its faces.
    const slice = (height: number, thickness: number, y: number) =>
      axis === 'u'
        ? { u: middle, v: at, width: length, height, depth: thickness, y }
        : { u: at, v: middle, width: thickness, height, depth: length, y }
    group.add(
      boxAt(geometries, material, slice(wallHeight, wallThickness, wallHeight / 2)),
      withoutShadows(boxAt(geometries, baseboard, slice(0.09, 0.16, 0.045))),
      withoutShadows(boxAt(geometries, material, slice(0.05, 0.16, wallHeight - 0.025))),
    )
  }
  return { group, material }
}
