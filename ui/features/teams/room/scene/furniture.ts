/*
 * Builds the fixed pieces along the walls: whiteboard, rack, coffee corner and door. Each builder
 * returns parts already placed in room coordinates, so a group has only to be added to the scene.
 * Most positions are plain numbers that depend on each other: thin parts sit on or just before the
 * face of a larger one, so move them together.
 */
import { Group, Mesh } from 'three'
import { TEAM_ROOM } from '../model/floor-plan'
import { boxAt, floorDecal, type Parts, panelAt } from './parts'

/**
 * A panel without a turn looks south, along z; a quarter turn makes it look along x.
 */
const EAST = Math.PI / 2
const WEST = -Math.PI / 2

/** Before the west wall. */
export function buildWhiteboard(parts: Parts): Group {
  const { palette, materials, geometries } = parts
  const post = materials.solid(palette.metalLight)
  const paper = materials.solid(palette.paper, { roughness: 0.9 })
  const postSize = { width: 0.08, height: 1.3, depth: 0.08 }
  const u = -5.55
  // The board's face is at -5.55 + 0.035 = -5.515, so notes at -5.51 are 0.005 before it and stay
  // visible.
  const noteU = -5.51
  // Four notes in a zigzag: v goes -1.2, -0.58, 0.04, 0.66 while the height switches between 1.32
  // and 1.62.
  const notes = ['#ffe08a', '#ffb3c7', '#a8e6cf', '#bde0fe'].map((color, index) =>
    panelAt(parts, materials.glow(color, 0.9), {
      u: noteU,
      y: 1.32 + 0.3 * (index % 2),
      v: -1.2 + 0.62 * index,
      width: 0.42,
      height: 0.34,
      turn: EAST,
    }),
  )
  // The posts stand at the board's two ends: -0.1 less and plus half of 2.9.
  return new Group().add(
    boxAt(geometries, post, { u, v: -1.55, ...postSize }),
    boxAt(geometries, post, { u, v: 1.35, ...postSize }),
    boxAt(geometries, paper, { u, v: -0.1, width: 0.07, height: 1.5, depth: 2.9, floorY: 0.6 }),
    ...notes,
    panelAt(parts, materials.glow(palette.accent), {
      u: noteU,
      y: 1.98,
      v: -0.7,
      width: 1.7,
      height: 0.05,
      turn: EAST,
    }),
  )
}

/** Before the north wall. */
export function buildRack({ palette, materials, geometries }: Parts, u: number): Group {
  const cabinet = materials.solid(palette.metal, { metalness: 0.35, roughness: 0.5 })
  const lights = Array.from({ length: 6 }, (_, index) => {
    // The first and the fourth light, counted from below, get the stronger accent.
    const color = index % 3 === 0 ? palette.accent : palette.accentGlow
    const light = new Mesh(geometries.box(0.4, 0.045, 0.02), materials.glow(color, 0.9))
    // The cabinet's front is at -4.05 + 0.3 = -3.75; a light 0.02 deep has its back exactly on it.
    light.position.set(u, 0.4 + 0.22 * index, -3.74)
    return light
  })
  return new Group().add(
    boxAt(geometries, cabinet, { u, v: -4.05, width: 0.62, height: 1.9, depth: 0.6 }),
    ...lights,
  )
}

export function buildCoffee({ palette, materials, geometries }: Parts): Group {
  const u = 4.3
  const front = materials.solid(palette.base, { roughness: 0.5 })
  const cups = [4.386, 4.45, 4.514].map((cupU) => {
    const cup = new Mesh(geometries.cylinder(0.035, 0.07, 10), materials.solid('#e9e4da'))
    // Half of the cup's 0.07 above 0.9, the top of the box below.
    cup.position.set(cupU, 0.935, 3.64)
    return cup
  })
  return new Group().add(
    boxAt(geometries, materials.solid(palette.metal), {
      u,
      v: 3.72,
      width: 0.6,
      height: 0.9,
      depth: 0.5,
    }),
    boxAt(geometries, front, { u, v: 3.98, width: 0.3, height: 0.16, depth: 0.02, floorY: 0.55 }),
    ...cups,
  )
}

export function buildDoor(parts: Parts) {
  const { palette, materials, geometries } = parts
  const { width } = TEAM_ROOM.door
  const metal = materials.solid(palette.metal)
  // The sign at 5.86 hangs 0.02 before the lintel's face, which is at 5.88.
  const u = 5.96
  const jambSize = { width: 0.16, height: 2.2, depth: 0.16 }
  const doorSign = panelAt(parts, materials.glow(palette.accent), {
    u: 5.86,
    y: 2.4,
    v: 0,
    width: 1.5,
    height: 0.32,
    turn: WEST,
  })
  const andonBulb = new Mesh(geometries.sphere(0.13, 12), materials.glow(palette.success))
  // The post ends at 1.5 and the bulb's lowest point is 1.49, so no gap shows between them.
  andonBulb.position.set(5.8, 1.62, 1.75)
  const doorGroup = new Group().add(
    boxAt(geometries, metal, { u, v: -width / 2, ...jambSize }),
    boxAt(geometries, metal, { u, v: width / 2, ...jambSize }),
    boxAt(geometries, metal, {
      u,
      v: 0,
      width: 0.16,
      height: 0.18,
      depth: width + 0.16,
      floorY: 2.1,
    }),
    doorSign,
    boxAt(geometries, metal, { u: 5.8, v: 1.75, width: 0.08, height: 1.5, depth: 0.08 }),
    andonBulb,
    floorDecal(geometries, materials.decal(palette.accent, 0.45), {
      u: 5.75,
      v: 0,
      width: 0.5,
      depth: width,
      y: 0.014,
    }),
  )
  // The bulb is already in the group; it is returned as well so that the caller can reach it
  // without a search.
  return { doorGroup, andonBulb }
}
