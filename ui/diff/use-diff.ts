import { useEffect, useMemo, useRef, useState } from 'react'
import { formatIpcError } from '../failures'
import { subscribeWorktreeRefresh } from '../git/worktree-refresh'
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
export function useDiff(workspaceId: string | undefined, isStaged: boolean, isVisible: boolean) {
  const [state, setState] = useState<DiffState>({ ...NOTHING, isLoading: true })
  const loads = useRef(createStaleGuard())

  const { refresh, reload } = useMemo(() => {
    async function load(): Promise<void> {
      const isLatest = loads.current.begin()
      try {
        const read = await fetchDiff(isStaged)
        if (!isLatest()) return
        setState((before) => ({
          ...read,
          // Unchanged ones stay the very same, and are not drawn anew.
          files: read.text === before.text ? before.files : parseDiff(read.text),
          isLoading: false,
          error: null,
        }))
      } catch (error) {
        if (isLatest()) setState({ ...NOTHING, isLoading: false, error: formatIpcError(error) })
      }
    }
    return {
      refresh: load,
      reload() {
        setState({ ...NOTHING, isLoading: true })
        return load()
      },
    }
  }, [isStaged])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another workspace has other changes
  useEffect(() => {
    void reload()
    const { current } = loads
    return () => void current.begin()
  }, [reload, workspaceId])

  const wasVisible = useRef(isVisible)
  useEffect(() => {
    if (isVisible && !wasVisible.current) void refresh()
    wasVisible.current = isVisible
    return subscribeWorktreeRefresh(refresh, isVisible)
  }, [refresh, isVisible])

  return { ...state, refresh, reload }
}
