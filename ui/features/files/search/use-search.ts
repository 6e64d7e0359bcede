import { useEffect, useId, useState } from 'react'
import type { FileSearchResult } from '../../../../shared/types/files'
import { formatIpcError } from '../../../failures'
import { useAppStore } from '../../../store'
import { selectWorkspaceKey } from '../workspace-changes'

const SEARCH_DEBOUNCE_MS = 200
const NOTHING = {
  results: [] as FileSearchResult[],
  error: null as string | null,
  isLoading: false,
}

/** What the latest query finds in the workspace; the answers to earlier ones are left aside. */
export function useSearch(query: string, contentMode: boolean) {
  const workspaceKey = useAppStore(selectWorkspaceKey)
  const fieldId = useId()
  const [state, setState] = useState(NOTHING)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another workspace has other files
  useEffect(() => {
    if (!query.trim()) {
      setState(NOTHING)
      return
    }
    let isLatest = true
    const show = (news: Partial<typeof NOTHING>) => {
      if (isLatest) setState({ ...NOTHING, ...news })
    }
    const waiting = setTimeout(() => {
      const { files } = window.vellDesktop
      show({ isLoading: true })
      const search = contentMode ? files.searchContent : files.search
      search(query, fieldId).then(
        (results) => show({ results }),
        (error: unknown) => show({ error: formatIpcError(error) }),
      )
    }, SEARCH_DEBOUNCE_MS)
    return () => {
      isLatest = false
      clearTimeout(waiting)
    }
  }, [query, contentMode, workspaceKey, fieldId])

  return state
}
