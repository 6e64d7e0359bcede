import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { pollWhileSeen } from '../controls/poll-while-seen'
import { formatIpcError } from '../failures'
import { subscribeWorktreeRefresh } from '../git/worktree-refresh'
import { oneAtATime } from '../store/one-at-a-time'
import { createStaleGuard } from '../store/stale-guard'
import { type DiffFile, parseDiff } from './diff-files'

export interface LoadedDiff {
  files: DiffFile[]
  /** The folder that the changes are those of, and its place inside its repository. */
  folder: string
  gitPrefix: string
  isLoading: boolean
  error: string | null
}

interface DiffState extends LoadedDiff {
  /** From which the files were read. */
  text: string
}

const NOTHING = { text: '', files: [], folder: '', gitPrefix: '', error: null }

/** What is unchanged stays the very same, and is not drawn anew. */
function showing(read: Awaited<ReturnType<typeof fetchDiff>>, before: DiffState): DiffState {
  const isSameText = read.text === before.text
  const isSamePlace = read.folder === before.folder && read.gitPrefix === before.gitPrefix
  if (isSameText && isSamePlace && !before.isLoading && before.error === null) return before
  const files = isSameText ? before.files : parseDiff(read.text)
  return { ...read, files, isLoading: false, error: null }
}

async function fetchDiff(isStaged: boolean) {
  const { files } = window.vellDesktop
  const [text, gitPrefix, { path: folder }] = await Promise.all([
    isStaged ? files.getStagedDiff() : files.getDiff(),
    files.getGitPrefix(),
    files.getTree(0),
  ])
  return { text, gitPrefix, folder }
}

/** The working or the staged changes of the active workspace, kept up to date. */
export function useDiff(isStaged: boolean, isVisible: boolean) {
  const [state, setState] = useState<DiffState>({ ...NOTHING, isLoading: true })
  const loads = useRef(createStaleGuard())
  /** Also for an action that began while the others were shown, and refreshes as it ends. */
  const showsStaged = useRef(isStaged)
  useLayoutEffect(() => {
    showsStaged.current = isStaged
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: no switch waits for a load of the others
  const { refresh, reload } = useMemo(() => {
    const refresh = oneAtATime(async () => {
      const isLatest = loads.current.begin()
      try {
        const read = await fetchDiff(showsStaged.current)
        if (!isLatest()) return
        setState((before) => showing(read, before))
      } catch (error) {
        if (isLatest()) setState({ ...NOTHING, isLoading: false, error: formatIpcError(error) })
      }
    })
    function reload() {
      setState({ ...NOTHING, isLoading: true })
      void refresh()
    }
    return { refresh, reload }
  }, [isStaged])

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
