import { useEffect, useMemo, useState } from 'react'
import type { LinkedRepoStatus } from '../../../../shared/types/git'
import { pollWhileSeen } from '../../../controls/poll-while-seen'
import { formatIpcError } from '../../../failures'
import { useAppStore } from '../../../store'
import { oneAtATime } from '../../../store/one-at-a-time'
import { subscribeWorktreeRefresh } from '../worktree-refresh'

/** The repositories of one task, as long as somebody looks at them. */
export function useRepoStatuses(workspaceId: string, repoCount: number) {
  const [rows, setRows] = useState<LinkedRepoStatus[]>([])
  const [error, setError] = useState<string | null>(null)

  const refresh = useMemo(
    () =>
      oneAtATime(async () => {
        try {
          setRows(await window.vellDesktop.linkedTask.status(workspaceId))
          setError(null)
        } catch (failure) {
          setError(formatIpcError(failure))
        }
      }),
    [workspaceId],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: one that was added is to show at once
  useEffect(() => {
    const stopPolling = pollWhileSeen(refresh)
    const unsubscribe = subscribeWorktreeRefresh(refresh, false)
    return () => {
      stopPolling()
      unsubscribe()
    }
  }, [refresh, repoCount])

  async function focus(name: string): Promise<void> {
    const isFocused = rows.some((row) => row.focused && row.name === name)
    // The open file is of the repository that is left, and could no longer be saved.
    if (!isFocused && !(await useAppStore.getState().setPreviewTarget(null))) return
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
