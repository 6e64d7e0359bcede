/*
 * Builds a potted plant with a trunk of three strands and a crown of flattened spheres for leaves.
 * The crown is worked out once, when the module loads, as a list that every plant shares; no
 * random numbers are used, so it looks the same each time. `buildMoneyTree` adds pot, soil, trunk
 * and knot, then turns each leaf into a matrix with `placeOf` and draws the leaves as one
 * instanced mesh per green. All measures are those of a plant of scale 1 that stands at height 0.
 */
import { Euler, Group, InstancedMesh, Matrix4, Mesh, Quaternion, Vector3 } from 'three'
import { type Stock, withShadows } from './parts'

interface Leaf {
  angle: number
  radius: number
  y: number
  length: number
  tilt: number
  /** One of four. */
  green: number
  /** From -1 to 1: no two leaves hang alike. */
  wobble: number
}

const GREENS = ['#4f9a3c', '#6cb24a', '#3f8a3a', '#57a043']

/** From the bottom. */
const TIERS = [
  { y: 0.97, radius: 0.4, leaves: 11, length: 0.56, tilt: 0.02 },
  { y: 1.12, radius: 0.38, leaves: 10, length: 0.5, tilt: 0.12 },
  { y: 1.27, radius: 0.33, leaves: 9, length: 0.44, tilt: 0.22 },
  { y: 1.41, radius: 0.27, leaves: 8, length: 0.38, tilt: 0.32 },
  { y: 1.54, radius: 0.2, leaves: 7, length: 0.3, tilt: 0.44 },
  { y: 1.66, radius: 0.12, leaves: 5, length: 0.22, tilt: 0.58 },
]

const LEAVES: Leaf[] = [
  ...TIERS.flatMap((tier, t) =>
    Array.from({ length: tier.leaves }, (_, i) => {
      // Leaves are spread evenly round their tier, and each tier starts 0.53 radians further on
      // than the one below, so that they don't line up. With 10 leaves in the second tier they
      // stand 36 degrees apart.
      const angle = (2 * Math.PI * i) / tier.leaves + 0.53 * t
      const wobble = Math.sin(12.9898 * (t + 1) + 78.233 * i)
      const outer = { ...tier, angle, green: (t + i) % 4, wobble }
      // The inner ring has as many leaves as the outer one, turned by half a gap so that they show
      // between the outer leaves. It sits a little higher, tilts more steeply, and its green is
      // two further on, so neighbours differ.
      const inner = {
        angle: angle + Math.PI / tier.leaves,
        radius: 0.62 * tier.radius,
        y: tier.y + 0.035,
        length: 0.62 * tier.length,
        tilt: tier.tilt + 0.2,
        green: (t + i + 2) % 4,
        wobble: -0.7 * wobble,
      }
      return [outer, inner]
    }).flat(),
  ),
  ...Array.from({ length: 8 }, (_, i) => ({
    angle: (2 * Math.PI * i) / 8 + 0.3,
    radius: 0.06,
    y: 1.72,
    length: 0.2,
    tilt: 0.9,
    green: i % 4,
    wobble: Math.sin(3.7 * i),
  })),
]

function placeOf({ angle, radius, y, length, tilt, wobble }: Leaf): Matrix4 {
  // The middle of a leaf lies beyond the radius of its tier: for the lowest outer ring 0.4 + 0.42
  // * 0.56, about 0.635.
  const reach = radius + 0.42 * length
  // The tilt about z acts first and lifts the outer end; the turn by `-angle` then points the leaf
  // away from the trunk. The minus sign matches the cosine and sine of the position.
  return new Matrix4().compose(
    new Vector3(reach * Math.cos(angle), y + 0.08 * wobble, reach * Math.sin(angle)),
    new Quaternion().setFromEuler(new Euler(0, -angle, tilt + 0.22 * wobble)),
    new Vector3(length, 0.06, 0.82 * length),
  )
}

export function buildMoneyTree(
  place: { u: number; v: number; scale: number },
  { materials, geometries }: Stock,
): Group {
  const plant = new Group()
  plant.position.set(place.u, 0, place.v)
  plant.scale.setScalar(place.scale)

  const round = (radius: number, height: number, segments: number, color: string, y: number) => {
    const mesh = new Mesh(geometries.cylinder(radius, height, segments), materials.solid(color))
    mesh.position.y = y
    return mesh
  }
  const bark = materials.solid('#7a5a3a', { roughness: 0.9 })
  const knot = new Mesh(geometries.sphere(0.06, 10), bark)
  knot.position.y = 0.98
  plant.add(
    withShadows(round(0.23, 0.38, 16, '#c87a4f', 0.19)),
    withShadows(round(0.245, 0.05, 16, '#a8643f', 0.375), false),
    round(0.205, 0.02, 14, '#3a2d22', 0.395),
    withShadows(knot, false),
  )
  for (const strand of [0, 1, 2]) {
    const angle = (2 * Math.PI * strand) / 3
    // Each strand reaches from 0.36, just under the soil, to 0.98, the middle of the knot. The
    // small rotations lean its top inwards, so the three close up towards the knot.
    const trunk = new Mesh(geometries.cylinder(0.028, 0.62, 8), bark)
    trunk.position.set(0.038 * Math.cos(angle), 0.67, 0.038 * Math.sin(angle))
    trunk.rotation.set(-0.055 * Math.sin(angle), 0, 0.055 * Math.cos(angle))
    plant.add(withShadows(trunk, false))
  }

  // One thing to draw for each green, not one for each leaf.
  for (const [green, color] of GREENS.entries()) {
    const leaves = LEAVES.filter((leaf) => leaf.green === green)
    const material = materials.solid(color, { roughness: 0.95 })
    // Geometry and material come from the stock, but the buffer of matrices belongs to this mesh
    // and has to be released with the plant.
    const mesh = new InstancedMesh(geometries.sphere(0.12, 8), material, leaves.length)
    for (const [index, leaf] of leaves.entries()) mesh.setMatrixAt(index, placeOf(leaf))
    plant.add(withShadows(mesh, false))
  }
  return plant
}
