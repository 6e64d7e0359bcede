import { WHOLE_TREE_CHANGE } from '../../../shared/file-changes'

const WORKTREE_DISK_CHANGE_DEBOUNCE_MS = 400

const subscribers = new Set<() => void>()

/** For a change that the page itself knows of, and that no file on disk tells. */
export function refreshWorktreeViews(): void {
  for (const refresh of [...subscribers]) refresh()
}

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
      if (relativePath === WHOLE_TREE_CHANGE.relativePath) refresh()
      else if (watchDisk) {
        clearTimeout(timer)
        timer = setTimeout(refresh, WORKTREE_DISK_CHANGE_DEBOUNCE_MS)
      }
    }),
  ]
  const subscriber = () => refresh()
  subscribers.add(subscriber)
  return () => {
    subscribers.delete(subscriber)
    clearTimeout(timer)
    for (const end of unsubscribe) end()
  }
}
