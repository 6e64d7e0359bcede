/*
 * Supplies the materials and geometries of the scene, so that equal requests get the same object
 * and the graphics card holds it once. `shared` wraps a maker with a cache; `createMaterials` and
 * `createGeometries` each bundle several such caches behind one `dispose`. Since the objects are
 * shared, a caller that wants to change one has to clone it first, and must not dispose of a
 * single one.
 */
import {
  BoxGeometry,
  CapsuleGeometry,
  CylinderGeometry,
  MeshBasicMaterial,
  MeshStandardMaterial,
  PlaneGeometry,
  RingGeometry,
  SphereGeometry,
} from 'three'

/** Makes each thing once for the whole scene, and releases all of them together. */
export function shared<Args extends (string | number)[], Thing extends { dispose(): void }>(
  make: (...args: Args) => Thing,
) {
  const made = new Map<string, Thing>()
  const get = (...args: Args): Thing => {
    // The key is made of the values in order, such as `#7a5a3a|0.9|0.04`. Anything that affects
    // the result therefore has to be an argument.
    const key = args.join('|')
    const thing = made.get(key) ?? make(...args)
    made.set(key, thing)
    return thing
  }
  const dispose = () => {
    for (const thing of made.values()) thing.dispose()
    // Emptied so that a later request makes a new object instead of handing out a released one.
    made.clear()
  }
  return Object.assign(get, { dispose })
}

export type Materials = ReturnType<typeof createMaterials>
export type Geometries = ReturnType<typeof createGeometries>

export function createMaterials() {
  const solids = shared(
    (color: string, roughness: number, metalness: number) =>
      new MeshStandardMaterial({ color, roughness, metalness }),
  )
  // The intensity doesn't scale the colour here; it only decides on tone mapping. At 0.6 or 1 the
  // colour is tone mapped, from 1.5 on it is shown as given.
  const glows = shared(
    (color: string, intensity: number) =>
      new MeshBasicMaterial({ color, toneMapped: intensity < 1.5 }),
  )
  // Decals don't write depth, so one that lies on another can't hide it.
  const decals = shared(
    (color: string, opacity: number) =>
      new MeshBasicMaterial({ color, opacity, transparent: true, depthWrite: false }),
  )
  return {
    // Defaults are filled in before the lookup, so leaving out the roughness and passing 0.82 give
    // the same material.
    solid: (color: string, { roughness = 0.82, metalness = 0.04 } = {}) =>
      solids(color, roughness, metalness),
    /** Unlit: a screen, a lamp, a note. */
    glow: (color: string, intensity = 1) => glows(color, intensity),
    /** Lies on the floor. */
    decal: (color: string, opacity: number) => decals(color, opacity),
    dispose() {
      for (const kind of [solids, glows, decals]) kind.dispose()
    },
  }
}

export function createGeometries() {
  // A sphere gets about 0.7 times as many rings as segments, but at least 6: 10 segments give 7
  // rings, and 8 give 6 rather than 5.
  const kinds = {
    box: shared(
      (width: number, height: number, depth: number) => new BoxGeometry(width, height, depth),
    ),
    cylinder: shared(
      (radius: number, height: number, segments: number) =>
        new CylinderGeometry(radius, radius, height, segments),
    ),
    sphere: shared(
      (radius: number, segments: number) =>
        new SphereGeometry(radius, segments, Math.max(6, Math.floor(0.7 * segments))),
    ),
    plane: shared((width: number, height: number) => new PlaneGeometry(width, height)),
    ring: shared((inner: number, outer: number) => new RingGeometry(inner, outer, 40)),
    capsule: shared((radius: number, length: number) => new CapsuleGeometry(radius, length, 4, 10)),
  }
  return {
    ...kinds,
    dispose() {
      for (const kind of Object.values(kinds)) kind.dispose()
    },
  }
}
