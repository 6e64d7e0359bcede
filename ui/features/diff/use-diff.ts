import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { pollWhileSeen } from '../../controls/poll-while-seen'
import { formatIpcError } from '../../failures'
import { oneAtATime } from '../../store/one-at-a-time'
import { createStaleGuard } from '../../store/stale-guard'
import { subscribeWorktreeRefresh } from '../git/worktree-refresh'
import { type DiffFile, parseDiff } from './diff-files'

export interface LoadedDiff {
  files: DiffFile[]
  /** The folder that the changes are those of, and its place inside its repository. */
  folder: string
  gitPrefix: string
  isAllStaged: boolean
  isLoading: boolean
  error: string | null
}

interface DiffState extends LoadedDiff {
  /** Of what was read, when anything was. */
  version?: string
}

const NOTHING = { files: [], folder: '', gitPrefix: '', isAllStaged: false, error: null }

/** What is unchanged stays the very same, and is not drawn anew. */
async function readDiff(
  workspaceId: string | undefined,
  isStaged: boolean,
  before: DiffState,
): Promise<DiffState> {
  const { version, value, folder, gitPrefix } = await window.vellDesktop.files.getShownChanges(
    isStaged,
    before.version,
    workspaceId,
  )
  const isSamePlace = folder === before.folder && gitPrefix === before.gitPrefix
  if (!value && isSamePlace) return before
  const changes = value && { files: parseDiff(value.diff), isAllStaged: value.isAllStaged }
  return { ...before, ...changes, version, folder, gitPrefix, isLoading: false, error: null }
}

/** The working or the staged changes of a workspace, kept up to date. */
export function useDiff(workspaceId: string | undefined, isStaged: boolean, isVisible: boolean) {
  const [state, setState] = useState<DiffState>({ ...NOTHING, isLoading: true })
  const latest = useRef(state)
  const loads = useRef(createStaleGuard())
  /** Also for an action that began while the others were shown, and refreshes as it ends. */
  const showsStaged = useRef(isStaged)
  useLayoutEffect(() => {
    showsStaged.current = isStaged
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: no switch waits for a load of the others
  const { refresh, reload } = useMemo(() => {
    const show = (now: DiffState) => {
      latest.current = now
      setState(now)
    }
    const refresh = oneAtATime(async () => {
      const isLatest = loads.current.begin()
      try {
        const read = await readDiff(workspaceId, showsStaged.current, latest.current)
        if (isLatest()) show(read)
      } catch (error) {
        if (isLatest()) show({ ...NOTHING, isLoading: false, error: formatIpcError(error) })
      }
    })
    function reload() {
      show({ ...NOTHING, isLoading: true })
      void refresh()
    }
    return { refresh, reload }
  }, [workspaceId, isStaged])

  useEffect(() => {
    reload()
    const { current } = loads
    return () => void current.begin()
  }, [reload])

  useEffect(() => {
    const unsubscribe = subscribeWorktreeRefresh(refresh, isVisible)
    // What was staged, or changed deep in the project, is not reported.
    const stopPolling = isVisible ? pollWhileSeen(refresh) : undefined
    return () => {
      unsubscribe()
      stopPolling?.()
    }
  }, [refresh, isVisible])

  return { ...state, refresh, reload }
}
