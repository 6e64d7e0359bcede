/*
 * Builds the simple meshes that the room is put together from: boxes, flat floor markings and
 * upright panels, each from a geometry of the shared stock and a material that the caller picks.
 * Places on the floor are given as `u` and `v`, which become x and z, while y points up. Boxes
 * cast and receive shadows unless a caller changes that afterwards, floor markings only receive
 * them, and panels keep the defaults of three.
 */
import { type Material, Mesh, type Object3D } from 'three'
import type { RoomPalette } from './palette'
import type { Geometries, Materials } from './shared-parts'

/** What everything in the scene shares, in every theme. */
export interface Stock {
  materials: Materials
  geometries: Geometries
}

export interface Parts extends Stock {
  palette: RoomPalette
}

interface Box {
  u: number
  v: number
  width: number
  height: number
  depth: number
  /** Of its middle; else it stands on `floorY`. */
  y?: number
  floorY?: number
}

export function boxAt(geometries: Geometries, material: Material, box: Box): Mesh {
  // Without `y`, the box rests on `floorY`: a height of 0.3 on 0.72 puts its middle at 0.87. A
  // given `y` wins, and `floorY` then has no effect.
  const { u, v, width, height, depth, floorY = 0, y = floorY + height / 2 } = box
  const mesh = new Mesh(geometries.box(width, height, depth), material)
  mesh.position.set(u, y, v)
  return withShadows(mesh)
}

export function withShadows<Thing extends Object3D>(mesh: Thing, receives = true): Thing {
  mesh.castShadow = true
  mesh.receiveShadow = receives
  return mesh
}

export function withoutShadows<Thing extends Object3D>(mesh: Thing): Thing {
  mesh.castShadow = false
  mesh.receiveShadow = false
  return mesh
}

interface Decal {
  u: number
  v: number
  width: number
  depth: number
  y?: number
}

export function floorDecal(geometries: Geometries, material: Material, decal: Decal): Mesh {
  const { u, v, width, depth, y = 0.01 } = decal
  const mesh = new Mesh(geometries.plane(width, depth), material)
  // A plane is made facing +z, so a quarter turn back about x lays it down facing up, with its
  // depth along v.
  mesh.rotation.x = -Math.PI / 2
  mesh.position.set(u, y, v)
  mesh.receiveShadow = true
  return mesh
}

/** A flat thing that faces north, east, south or west. */
export function panelAt(
  { geometries }: Parts,
  material: Material,
  panel: { u: number; y: number; v: number; width: number; height: number; turn?: number },
): Mesh {
  const mesh = new Mesh(geometries.plane(panel.width, panel.height), material)
  mesh.position.set(panel.u, panel.y, panel.v)
  mesh.rotation.y = panel.turn ?? 0
  return mesh
}
