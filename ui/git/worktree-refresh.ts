const WORKTREE_DISK_CHANGE_DEBOUNCE_MS = 400
const WHOLE_WORKSPACE_CHANGE_PATH = '.'
const STATUS_POLL_MS = 5000

/**
 * Calls `refresh` whenever the working tree may have changed: after an agent's turn, after a change
 * of the whole tree and, with `watchDisk`, once other changes have settled. Answers how to stop that.
 */
export function subscribeWorktreeRefresh(refresh: () => void, watchDisk: boolean): () => void {
  const { onEvent, onFileChange } = window.vellDesktop
  let timer: ReturnType<typeof setTimeout> | undefined
  const unsubscribe = [
    onEvent((event) => {
      if (event.type === 'agent_end') refresh()
    }),
    onFileChange(({ relativePath }) => {
      if (relativePath === WHOLE_WORKSPACE_CHANGE_PATH) refresh()
      else if (watchDisk) {
        clearTimeout(timer)
        timer = setTimeout(refresh, WORKTREE_DISK_CHANGE_DEBOUNCE_MS)
      }
    }),
  ]
  return () => {
    clearTimeout(timer)
    for (const end of unsubscribe) end()
  }
}

/** Calls `refresh` now and every few seconds, but only while the window is on screen. */
export function pollWhileSeen(refresh: () => void): () => void {
  const refreshIfSeen = () => {
    if (!document.hidden) refresh()
  }
  refreshIfSeen()
  const poll = setInterval(refreshIfSeen, STATUS_POLL_MS)
  document.addEventListener('visibilitychange', refreshIfSeen)
  return () => {
    clearInterval(poll)
    document.removeEventListener('visibilitychange', refreshIfSeen)
  }
}
