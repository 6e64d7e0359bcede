/*
 * Sets the joints of a figure for one moment, from its state, the time and whether it carries
 * something. Each value is written outright and none is added to the last one, so frames may be
 * skipped and a change of state shows at once. Arms, torso, head and halo all take their movement
 * from the same sine, at different speeds.
 */
import type { RoomAgentState } from '../model/types'
import type { Figure } from './figure'

interface Pose {
  state: RoomAgentState
  /** In seconds. */
  time: number
  /** Keeps two people from moving alike. */
  phase: number
  reducedMotion: boolean
  carrying: boolean
}

const HEAD_NODS: Partial<Record<RoomAgentState, number>> = {
  working: 0.22,
  done: 0.06,
  error: 0.3,
  stopped: 0.3,
}

export function applyPose(figure: Figure, pose: Pose): void {
  const { state, time, phase, reducedMotion } = pose
  const isWorking = state === 'working'
  const isSlumped = state === 'error' || state === 'stopped'
  // Every state other than working, error and stopped counts as idle, `done` included; only these
  // breathe and look around.
  const isIdle = !isWorking && !isSlumped
  // Reduced motion makes every wave 0, which leaves each joint at the resting value of its state.
  const wave = (speed: number) => (reducedMotion ? 0 : Math.sin(speed * time + phase))
  const idleWave = (speed: number) => (isIdle ? wave(speed) : 0)

  const { left, right, turn } = armsOf(pose, isSlumped, wave(1.6))
  figure.armLeft.rotation.set(left, 0, -turn)
  figure.armRight.rotation.set(right, 0, turn)

  const lean = isWorking ? 0.1 : isSlumped ? 0.16 : 0
  figure.torso.rotation.x = lean + 0.012 * idleWave(1.1)
  figure.torso.position.y = figure.hipHeight + 0.006 * idleWave(1.1)
  figure.head.rotation.x = (HEAD_NODS[state] ?? 0.02) + 0.05 * idleWave(0.7)
  figure.head.rotation.y = 0.18 * idleWave(0.5)
  // The halo of someone at work pulses between 0.5 and 0.8; in every other case it stays at 0.75.
  figure.haloMaterial.opacity =
    isWorking && !reducedMotion ? 0.5 + 0.3 * (0.5 + 0.5 * wave(2.2)) : 0.75
}

/** How far each swings forward and up, and how far the hands come together. */
function armsOf({ state, carrying }: Pose, isSlumped: boolean, swing: number) {
  // Carrying comes before the state, so even a slumped figure holds its arms out.
  if (carrying) return { left: -1.15, right: -1.15, turn: 0.25 }
  if (state === 'working') {
    return { left: -0.95 + 0.06 * swing, right: -1 + 0.06 * swing, turn: 0.12 }
  }
  const hanging = isSlumped ? -0.15 : -0.08 + 0.02 * swing
  return { left: hanging, right: hanging, turn: 0.04 }
}
