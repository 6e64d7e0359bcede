/*
 * Makes the hair meshes that go into a figure's head group: a cap, plus one extra piece at most.
 */
import { type BufferGeometry, Mesh, type MeshStandardMaterial } from 'three'
import type { RoomAvatar } from '../model/types'
import { type Stock, withShadows } from './parts'

type Extra = [
  shape: BufferGeometry,
  place: [x: number, y: number, z: number],
  material?: MeshStandardMaterial,
]

/** A cap for everyone, and what the style adds. Placed from the middle of the head. */
export function buildHair(avatar: RoomAvatar, { materials, geometries }: Stock): Mesh[] {
  const hair = materials.solid(avatar.hair, { roughness: 0.85 })
  // Slightly larger than the skull's 0.17, or the cap would vanish inside it.
  const cap = withShadows(new Mesh(geometries.sphere(0.1768, 14), hair), false)
  cap.scale.y = 0.85
  cap.position.y = 0.055

  // The index is the hairStyle, so the order matters. Style 0, or a number beyond the list, gives
  // the cap alone. Negative z is the back of the head.
  const extras: (Extra | null)[] = [
    null,
    [geometries.box(0.3, 0.28, 0.1), [0, -0.06, -0.13]],
    [geometries.sphere(0.09, 10), [0, 0.13, -0.13]],
    [geometries.box(0.26, 0.06, 0.14), [0, 0.09, 0.1]],
    [geometries.box(0.3, 0.04, 0.26), [0, 0.06, 0], materials.solid('#7fe3ff')],
  ]
  const extra = extras[avatar.hairStyle]
  if (!extra) return [cap]
  // A piece without its own material takes the hair's.
  const [shape, place, material = hair] = extra
  const mesh = withShadows(new Mesh(shape, material), false)
  mesh.position.set(...place)
  return [cap, mesh]
}
