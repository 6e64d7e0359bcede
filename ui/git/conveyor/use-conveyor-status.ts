import { useCallback, useEffect, useMemo, useReducer, useRef, useState } from 'react'
import type { GitStatusMap } from '../../../shared/types/files'
import type { GitConveyorStatus } from '../../../shared/types/git'
import { formatIpcError } from '../../failures'
import { createRefresher } from '../refresher'
import { subscribeWorktreeRefresh } from '../worktree-refresh'

const POLL_MS = 5000

interface StatusError {
  message: string
  dismissed: boolean
}

type StatusErrorAction =
  { type: 'failed'; message: string } | { type: 'succeeded' } | { type: 'dismissed' }

/** What the user has dismissed stays hidden for as long as only that repeats. */
export function gitStatusErrorReducer(
  error: StatusError | null,
  action: StatusErrorAction,
): StatusError | null {
  if (action.type === 'succeeded') return null
  if (action.type === 'dismissed') return error && { ...error, dismissed: true }
  return error?.message === action.message ? error : { message: action.message, dismissed: false }
}

interface Loaded {
  status: GitConveyorStatus | null
  /** By path inside the repository. */
  entries: GitStatusMap
}

const NOTHING: Loaded = { status: null, entries: {} }

/** The state of the checkout on screen. While nobody sees it, nothing is asked. */
export function useConveyorStatus(isVisible: boolean) {
  const [loaded, setLoaded] = useState(NOTHING)
  /** As soon as it is known, before it is drawn. */
  const latest = useRef(NOTHING)
  const [error, tellError] = useReducer(gitStatusErrorReducer, null)

  const refresh = useMemo(
    () =>
      createRefresher(async () => {
        const show = (now: Loaded) => {
          latest.current = now
          setLoaded(now)
        }
        try {
          const { git, files } = window.vellDesktop
          const [status, entries] = await Promise.all([git.status(), files.getGitStatus()])
          show({ status, entries })
          tellError({ type: 'succeeded' })
        } catch (failure) {
          show(NOTHING)
          tellError({ type: 'failed', message: formatIpcError(failure) })
        }
      }),
    [],
  )

  useEffect(() => {
    if (!isVisible) return
    const refreshIfSeen = () => {
      if (!document.hidden) void refresh()
    }
    refreshIfSeen()
    const poll = setInterval(refreshIfSeen, POLL_MS)
    document.addEventListener('visibilitychange', refreshIfSeen)
    const unsubscribe = subscribeWorktreeRefresh(refreshIfSeen, true)
    return () => {
      clearInterval(poll)
      document.removeEventListener('visibilitychange', refreshIfSeen)
      unsubscribe()
    }
  }, [isVisible, refresh])

  const dismissError = useCallback(() => tellError({ type: 'dismissed' }), [])
  const clearError = useCallback(() => tellError({ type: 'succeeded' }), [])
  return {
    ...loaded,
    latest,
    statusError: error && !error.dismissed ? error.message : null,
    refresh,
    dismissError,
    clearError,
  }
}
