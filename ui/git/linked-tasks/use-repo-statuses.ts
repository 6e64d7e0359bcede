import { useEffect, useMemo, useRef, useState } from 'react'
import type { LinkedRepoStatus } from '../../../shared/types/git'
import { formatIpcError } from '../../failures'
import { createRefresher } from '../refresher'
import { subscribeWorktreeRefresh } from '../worktree-refresh'

const LINKED_STATUS_POLL_MS = 5000

/** The repositories of one task, as long as somebody looks at them. */
export function useRepoStatuses(workspaceId: string, repoCount: number) {
  const [rows, setRows] = useState<LinkedRepoStatus[]>([])
  const [error, setError] = useState<string | null>(null)
  const isMounted = useRef(false)

  const refresh = useMemo(
    () =>
      createRefresher(async () => {
        try {
          const now = await window.vellDesktop.linkedTask.status(workspaceId)
          if (!isMounted.current) return
          setRows(now)
          setError(null)
        } catch (failure) {
          if (isMounted.current) setError(formatIpcError(failure))
        }
      }),
    [workspaceId],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: one that was added is to show at once
  useEffect(() => {
    isMounted.current = true
    void refresh()
    const refreshIfSeen = () => {
      if (!document.hidden) void refresh()
    }
    const poll = setInterval(refreshIfSeen, LINKED_STATUS_POLL_MS)
    document.addEventListener('visibilitychange', refreshIfSeen)
    const unsubscribe = subscribeWorktreeRefresh(() => void refresh(), false)
    return () => {
      isMounted.current = false
      clearInterval(poll)
      document.removeEventListener('visibilitychange', refreshIfSeen)
      unsubscribe()
    }
  }, [refresh, repoCount])

  async function focus(name: string): Promise<void> {
    try {
      await window.vellDesktop.linkedTask.focusRepo(workspaceId, name)
      setRows((known) => known.map((row) => ({ ...row, focused: row.name === name })))
      await refresh()
    } catch (failure) {
      setError(formatIpcError(failure))
    }
  }
  return { rows, error, refresh, focus }
}
