import { useEffect, useMemo, useReducer, useRef, useState } from 'react'
import { formatIpcError } from '../../failures'
import { gitStatusErrorReducer } from '../conveyor/use-conveyor-status'
import { createRefresher } from '../refresher'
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
export function useBranches() {
  const [repository, setRepository] = useState<RepositoryBranches | null>(null)
  const [error, tellError] = useReducer(gitStatusErrorReducer, null)
  const isMounted = useRef(false)

  const refresh = useMemo(
    () =>
      createRefresher(async () => {
        const { git } = window.vellDesktop
        try {
          const [status, local] = await Promise.all([git.status(), git.localBranches()])
          if (!isMounted.current) return
          const { folder, branch, head } = status
          setRepository(branch || head ? { folder, branch, local } : null)
          tellError({ type: 'succeeded' })
        } catch (failure) {
          if (isMounted.current) tellError({ type: 'failed', message: formatIpcError(failure) })
        }
      }),
    [],
  )

  useEffect(() => {
    isMounted.current = true
    const stop = followBranches(refresh)
    return () => {
      isMounted.current = false
      stop()
    }
  }, [refresh])

  return {
    repository,
    loadError: error && !error.dismissed ? error.message : null,
    refresh,
    dismissLoadError: () => tellError({ type: 'dismissed' }),
  }
}
