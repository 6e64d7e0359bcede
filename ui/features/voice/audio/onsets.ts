import { rms, TARGET_SAMPLE_RATE } from './samples'

const FRAME_SAMPLES = TARGET_SAMPLE_RATE / 50
/** A voice holds its level for 100 ms, which a click doesn't. */
const HELD_FRAMES = 5
const LEAD_SAMPLES = 0.15 * TARGET_SAMPLE_RATE
/** Beside a loud cough, a sentence would otherwise pass for silence. */
const HIGHEST_THRESHOLD = 0.008

/** Where a voice may set in, each place with a little room before it. There is always one. */
export function findOnsets(audio: Float32Array): number[] {
  const levels = Array.from({ length: Math.floor(audio.length / FRAME_SAMPLES) }, (_, frame) =>
    rms(audio.subarray(frame * FRAME_SAMPLES, (frame + 1) * FRAME_SAMPLES)),
  )
  const held = levels
    .slice(HELD_FRAMES - 1)
    .map((_, frame) => Math.min(...levels.slice(frame, frame + HELD_FRAMES)))
  if (held.length === 0) return [0]
  const peak = Math.max(...held)
  const room = levels.toSorted((a, b) => a - b)[Math.floor(levels.length / 10)]!
  const threshold = Math.min(peak, Math.max(2 * room, Math.min(0.15 * peak, HIGHEST_THRESHOLD)))
  return held.flatMap((level, frame) => {
    const setsIn = level >= threshold && (frame === 0 || held[frame - 1]! < threshold)
    return setsIn ? [Math.max(0, frame * FRAME_SAMPLES - LEAD_SAMPLES)] : []
  })
}
