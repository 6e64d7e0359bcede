import { useEffect, useState } from 'react'

/**
 * Runs at each full multiple of so many milliseconds. What moves at the same moment is drawn in the
 * same frame, and frames are what a window costs while an agent works for hours.
 */
export function everyFull(ms: number, run: () => void): () => void {
  // A timer may go off a little early, which must not make it go off twice.
  const early = ms / 10
  const untilNext = () => ms + early - ((Date.now() + early) % ms)
  const tick = () => {
    timer = setTimeout(tick, untilNext())
    run()
  }
  let timer = setTimeout(tick, untilNext())
  return () => clearTimeout(timer)
}

/** The time, which passes in such steps; without them it stands. */
export function useNow(stepMs: number | null): number {
  const [now, setNow] = useState(Date.now)
  useEffect(
    () => (stepMs === null ? undefined : everyFull(stepMs, () => setNow(Date.now()))),
    [stepMs],
  )
  return now
}
