/*
 * Moves a small box along an arc between two people. The position follows the clock, so the caller
 * has to call advance for each frame and remove the box itself once that returns false. Material
 * and geometries are the caller's and are not disposed of here.
 */
import { CatmullRomCurve3, type Material, type Scene, Vector3 } from 'three'
import type { RoomHandoff } from '../model/types'
import { boxAt } from './parts'
import type { Geometries } from './shared-parts'

const FLIGHT_MS = 1500

export type Flight = ReturnType<typeof startFlight>

/** A flat box goes through the air from one person to the next. */
export function startFlight(
  scene: Scene,
  { from, to, taskId }: RoomHandoff,
  material: Material,
  geometries: Geometries,
) {
  const start = new Vector3(from.u, 0.95, from.v)
  const end = new Vector3(to.u, 0.95, to.v)
  const middle = start.clone().lerp(end, 0.5).setY(1.6)
  const curve = new CatmullRomCurve3([start, middle, end])
  const mesh = boxAt(geometries, material, { u: 0, v: 0, width: 0.16, height: 0.02, depth: 0.22 })
  mesh.position.copy(start)
  mesh.receiveShadow = false
  scene.add(mesh)
  const startedAt = performance.now()
  return {
    taskId,
    remove: () => mesh.removeFromParent(),
    /** False once it has landed. */
    advance(): boolean {
      const progress = Math.min(1, (performance.now() - startedAt) / FLIGHT_MS)
      // Eases in and out: a quarter of the time covers about 0.16 of the way, half the time half
      // of it. getPointAt measures by length, so the arc doesn't change the pace.
      curve.getPointAt(progress ** 2 * (3 - 2 * progress), mesh.position)
      mesh.rotation.y += 0.12
      return progress < 1
    },
  }
}
