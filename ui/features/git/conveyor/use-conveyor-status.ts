import { useEffect, useMemo, useRef, useState } from 'react'
import type { GitStatusMap } from '../../../../shared/types/files'
import type { GitConveyorStatus } from '../../../../shared/types/git'
import { isSameData } from '../../../../shared/values'
import { pollWhileSeen } from '../../../controls/poll-while-seen'
import { formatIpcError, inBackground } from '../../../failures'
import { oneAtATime } from '../../../store/one-at-a-time'
import { useStatusError } from '../status-error'
import { subscribeWorktreeRefresh } from '../worktree-refresh'

interface Loaded {
  /** Stays known when a later look fails. */
  folder: string
  status: GitConveyorStatus | null
  /** By path inside the repository. */
  entries: GitStatusMap
  version?: string
}

const NOTHING: Loaded = { folder: '', status: null, entries: {} }
const UNKNOWN_CHANGES = { version: undefined, value: {} }

/** The state of the checkout on screen. While nobody sees it, nothing is asked. */
export function useConveyorStatus(workspaceId: string, isVisible: boolean) {
  const [loaded, setLoaded] = useState(NOTHING)
  /** As soon as it is known, before it is drawn. */
  const latest = useRef(NOTHING)
  const { statusError, tellError, dismissError } = useStatusError()

  const refresh = useMemo(
    () =>
      oneAtATime(async () => {
        const { current: before } = latest
        const show = (now: Loaded) => {
          latest.current = now
          setLoaded(now)
        }
        try {
          const { git, files } = window.vellDesktop
          const changes = files.getGitStatusChanges(before.version, workspaceId)
          inBackground(changes)
          const status = await git.status(workspaceId)
          const { version, value } = status.untrusted ? UNKNOWN_CHANGES : await changes
          // What is unchanged is not drawn anew.
          if (value || !isSameData(status, before.status)) {
            show({ folder: status.folder, status, entries: value ?? before.entries, version })
          }
          tellError({ type: 'succeeded' })
        } catch (failure) {
          show({ ...NOTHING, folder: before.folder })
          tellError({ type: 'failed', message: formatIpcError(failure) })
        }
      }),
    [workspaceId, tellError],
  )

  useEffect(() => {
    if (!isVisible) return
    const stopPolling = pollWhileSeen(refresh)
    const unsubscribe = subscribeWorktreeRefresh(() => document.hidden || void refresh(), true)
    return () => {
      stopPolling()
      unsubscribe()
    }
  }, [isVisible, refresh])

  return { ...loaded, latest, refresh, statusError, tellError, dismissError }
}
