const SLICE_MS = 1_000
const LATE_MS = 2_000

/**
 * Calls back once the process could run for `delayMs`, and answers how to cancel that. Time in
 * which the machine slept doesn't count: whoever is waited for slept as well.
 */
export function awakeTimeout(callback: () => void, delayMs: number): () => void {
  let left = delayMs
  let timer: NodeJS.Timeout
  const wait = () => {
    const slice = Math.min(left, SLICE_MS)
    const due = performance.now() + slice
    timer = setTimeout(() => {
      if (performance.now() - due < LATE_MS) left -= slice
      if (left > 0) wait()
      else callback()
    }, slice)
  }
  wait()
  return () => clearTimeout(timer)
}
