/*
 * Builds the desks and chairs as groups of boxes, placed in room coordinates from a seat. Here u
 * runs along x and v along z, and the groups themselves stay at the origin. Offsets along v are
 * multiplied by the seat's facing, so one set of numbers serves both directions: minus is the
 * sitter's side, plus the far side. Heights build on each other, so a change to one part moves
 * what rests on it.
 */
import { Group, Mesh } from 'three'
import type { RoomSeat } from '../model/types'
import { boxAt, type Parts, panelAt, withShadows } from './parts'

/** A screen faces whoever sits before it. */
const screenTurn = ({ facing }: RoomSeat) => (facing > 0 ? Math.PI : 0)

/**
 * Legs reach 0.7 and the top ends at 0.75, which is where the stand, the keyboard-high slab and
 * the mug begin.
 */
export function buildDesk(seat: RoomSeat, parts: Parts): Group {
  const { palette, materials, geometries } = parts
  const { facing: f, desk } = seat
  const { u, v } = desk
  // With v = 0 and f = 1 the monitor is at -0.16 and its front face at -0.1825. The glowing panel
  // goes to -0.184, just before that face, or it would be hidden in the casing.
  const monitorV = v - 0.16 * f
  const metal = materials.solid(palette.metal)
  const edge = materials.solid(palette.deskEdge)
  const top = materials.solid(palette.deskTop, { roughness: 0.7 })
  const leg = materials.solid(palette.deskEdge, { metalness: 0.2 })
  const legSize = { width: 0.06, height: 0.7, depth: 0.6 }
  const mug = new Mesh(geometries.cylinder(0.035, 0.09, 12), materials.solid('#e9e4da'))
  // A cylinder is placed by its middle: 0.795 less half of 0.09 puts the mug's foot on the desk
  // top at 0.75.
  mug.position.set(u - 0.45, 0.795, v - 0.14 * f)
  // Geometries are fixed as the first argument, so the calls below give only material and place.
  const box = boxAt.bind(null, geometries)
  return new Group().add(
    box(top, { u, v, width: 1.34, height: 0.05, depth: 0.68, floorY: 0.7 }),
    box(leg, { u: u - 0.58, v, ...legSize }),
    box(leg, { u: u + 0.58, v, ...legSize }),
    box(edge, { u, v: v + 0.28 * f, width: 1.1, height: 0.28, depth: 0.03, floorY: 0.36 }),
    box(metal, { u, v: monitorV, width: 0.06, height: 0.2, depth: 0.06, floorY: 0.75 }),
    box(metal, { u, v: monitorV, width: 0.24, height: 0.015, depth: 0.16, floorY: 0.745 }),
    box(metal, { u, v: monitorV, width: 0.54, height: 0.34, depth: 0.045, floorY: 0.95 }),
    panelAt(parts, materials.glow(palette.screen), {
      u,
      y: 1.12,
      v: monitorV - 0.024 * f,
      width: 0.5,
      height: 0.3,
      turn: screenTurn(seat),
    }),
    box(metal, { u, v: monitorV, width: 0.34, height: 0.015, depth: 0.12, floorY: 0.75 }),
    withShadows(mug, false),
  )
}

export function buildHeadDesk(seat: RoomSeat, parts: Parts): Group {
  const { palette, materials, geometries } = parts
  const { facing: f, desk } = seat
  const { u, v } = desk
  const monitorV = v - 0.12 * f
  const metal = materials.solid(palette.metal)
  const wood = materials.solid(palette.wood, { roughness: 0.6 })
  const edge = materials.solid(palette.deskEdge)
  // Stem and shade share this spot; the stem ends at 1.01, inside the shade, which spans 0.99 to
  // 1.07.
  const lamp = { u: u - 0.62, v: v - 0.2 * f }
  const shade = new Mesh(
    geometries.cylinder(0.09, 0.08, 14),
    materials.glow(palette.accentGlow, 0.9),
  )
  shade.position.set(lamp.u, 1.03, lamp.v)
  const strip = materials.glow(palette.accent, 0.9)
  const box = boxAt.bind(null, geometries)
  const group = new Group().add(
    box(wood, { u, v, width: 1.76, height: 0.05, depth: 0.78, floorY: 0.7 }),
    box(metal, { ...lamp, width: 0.05, height: 0.26, depth: 0.05, floorY: 0.75 }),
    shade,
    box(strip, { u, v: v + 0.4 * f, width: 0.6, height: 0.08, depth: 0.02, floorY: 0.8 }),
  )
  for (const side of [-1, 1]) {
    // The two monitors are 0.5 wide and 0.28 from the middle, which leaves a gap of 0.06 between
    // them.
    const monitor = { u: u + 0.28 * side, v: monitorV }
    group.add(
      box(edge, { u: u + 0.78 * side, v, width: 0.06, height: 0.7, depth: 0.68 }),
      box(metal, { ...monitor, width: 0.05, height: 0.16, depth: 0.05, floorY: 0.75 }),
      box(metal, { ...monitor, width: 0.5, height: 0.32, depth: 0.045, floorY: 0.92 }),
      panelAt(parts, materials.glow(palette.screen), {
        u: monitor.u,
        y: 1.08,
        v: monitorV - 0.024 * f,
        width: 0.46,
        height: 0.28,
        turn: screenTurn(seat),
      }),
    )
  }
  return group
}

export function buildChair({ spot, facing }: RoomSeat, parts: Parts): Group {
  const { palette, materials, geometries } = parts
  const { u, v } = spot
  const cloth = materials.solid(palette.chair, { roughness: 0.9 })
  const metal = materials.solid(palette.metal)
  const box = boxAt.bind(null, geometries)
  // The backrest goes opposite to where the sitter looks: for facing 1 it is at v - 0.2.
  const behind = v - 0.2 * facing
  return new Group().add(
    box(cloth, { u, v, width: 0.46, height: 0.08, depth: 0.46, floorY: 0.4 }),
    box(cloth, { u, v: behind, width: 0.44, height: 0.42, depth: 0.07, floorY: 0.48 }),
    box(metal, { u, v, width: 0.06, height: 0.36, depth: 0.06 }),
    box(metal, { u, v, width: 0.4, height: 0.04, depth: 0.4, floorY: 0.02 }),
  )
}
