/*
 * Lights the room softly from all around, with one warm light that casts the shadows.
 */
import { AmbientLight, DirectionalLight, HemisphereLight, type Light } from 'three'

export function createLights(): Light[] {
  const key = new DirectionalLight('#fff2dd', 2.6)
  key.position.set(9, 15, 8)
  key.castShadow = true
  key.shadow.mapSize.set(1024, 1024)
  key.shadow.bias = -0.0008
  key.shadow.normalBias = 0.02
  // Shadows fall only within this box; the light is about 19 from the origin, well inside near and
  // far.
  Object.assign(key.shadow.camera, { left: -11, right: 11, bottom: -11, top: 11, near: 1, far: 40 })
  return [new HemisphereLight('#dfe9f5', '#11161d', 0.95), new AmbientLight('#ffffff', 0.35), key]
}
