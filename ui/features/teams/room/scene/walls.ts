import { nearWalls, type WallName } from '../model/floor-plan'
import type { Wall } from './room-shell'

/** Of the way that is left, at each step of a sixtieth of a second. */
const FADE = 1 - Math.exp(-6 / 60)
const HIDDEN_BELOW = 0.02
const SETTLED = 0.001

/** One step towards showing only the walls behind the room, and what it changed. */
export function fadeWalls(
  walls: Record<WallName, Wall>,
  azimuth: number,
): { isFading: boolean; changedShadows: boolean } {
  const near = nearWalls(azimuth)
  let isFading = false
  let changedShadows = false
  for (const [name, { group, material }] of Object.entries(walls)) {
    const left = (near.includes(name as WallName) ? 0 : 1) - material.opacity
    if (Math.abs(left) < SETTLED) continue
    isFading = true
    material.opacity += left * FADE
    const isShown = material.opacity > HIDDEN_BELOW
    changedShadows ||= isShown !== group.visible
    group.visible = isShown
  }
  return { isFading, changedShadows }
}
