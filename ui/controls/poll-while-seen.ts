const POLL_MS = 5000
/** What takes long to find out is asked for less often, or a large project would never be at rest. */
const REST_PER_WORK = 4
/** A network or drive that has stalled, or a computer that slept, is soon asked again all the same. */
const MAX_REST_MS = 30_000

/**
 * Calls `refresh` now and a while after each time that it has ended, but only while the window
 * is on screen.
 */
export function pollWhileSeen(refresh: () => unknown, pollMs = POLL_MS): () => void {
  let isOver = false
  let timer: ReturnType<typeof setTimeout> | undefined
  const poll = async () => {
    const start = performance.now()
    try {
      if (!document.hidden) await refresh()
    } finally {
      clearTimeout(timer)
      const rest = Math.max(pollMs, (performance.now() - start) * REST_PER_WORK)
      if (!isOver) timer = setTimeout(poll, Math.min(rest, MAX_REST_MS))
    }
  }
  void poll()
  document.addEventListener('visibilitychange', poll)
  return () => {
    isOver = true
    clearTimeout(timer)
    document.removeEventListener('visibilitychange', poll)
  }
}
