const POLL_MS = 5000

/** Calls `refresh` now and every few seconds, but only while the window is on screen. */
export function pollWhileSeen(refresh: () => void): () => void {
  const refreshIfSeen = () => {
    if (!document.hidden) refresh()
  }
  refreshIfSeen()
  const poll = setInterval(refreshIfSeen, POLL_MS)
  document.addEventListener('visibilitychange', refreshIfSeen)
  return () => {
    clearInterval(poll)
    document.removeEventListener('visibilitychange', refreshIfSeen)
  }
}
