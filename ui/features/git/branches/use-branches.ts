import { useEffect, useMemo, useState } from 'react'
import { formatIpcError, inBackground } from '../../../failures'
import { oneAtATime } from '../../../store/one-at-a-time'
import { useStatusError } from '../status-error'
import { subscribeWorktreeRefresh } from '../worktree-refresh'

export interface RepositoryBranches {
  folder: string
  /** Null when HEAD is detached. */
  branch: string | null
  local: string[]
}

/** Loads at once, and again whenever the branches may have changed. Answers how to stop that. */
export function followBranches(load: () => Promise<void>): () => void {
  const refresh = () => void load()
  refresh()
  window.addEventListener('focus', refresh)
  const unsubscribe = subscribeWorktreeRefresh(refresh, true)
  return () => {
    window.removeEventListener('focus', refresh)
    unsubscribe()
  }
}

/** Keeps itself up to date, also when branches change in a terminal. Null outside a repository. */
export function useBranches(workspaceId: string) {
  const [repository, setRepository] = useState<RepositoryBranches | null>(null)
  const { statusError, tellError, dismissError } = useStatusError()

  const refresh = useMemo(
    () =>
      oneAtATime(async () => {
        const { git } = window.vellDesktop
        try {
          const branches = git.localBranches()
          inBackground(branches)
          // First, so that a damaged repository always fails alike: the user may have dismissed it.
          const { folder, branch, head } = await git.status(workspaceId)
          const local = await branches
          setRepository(branch || head ? { folder, branch, local } : null)
          tellError({ type: 'succeeded' })
        } catch (failure) {
          tellError({ type: 'failed', message: formatIpcError(failure) })
        }
      }),
    [workspaceId, tellError],
  )
  useEffect(() => followBranches(refresh), [refresh])

  return { repository, refresh, loadError: statusError, dismissLoadError: dismissError }
}
