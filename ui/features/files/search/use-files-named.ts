import { useEffect, useId, useMemo, useState } from 'react'
import type { FileSearchResult } from '../../../../shared/types/files'
import { rankFileResults } from '../search-results'

const NO_FILES: FileSearchResult[] = []

/**
 * The workspace's files by name, the best first. Those of the last query stay until the new ones
 * are there.
 */
export function useFilesNamed(
  query: string,
  { delayMs, most }: { delayMs: number; most: number },
): FileSearchResult[] {
  const fieldId = useId()
  const [found, setFound] = useState(NO_FILES)

  useEffect(() => {
    if (!query) {
      setFound(NO_FILES)
      return
    }
    let isLatest = true
    const waiting = setTimeout(async () => {
      const answer = await window.vellDesktop.files.search(query, fieldId).catch(() => NO_FILES)
      if (isLatest) setFound(answer)
    }, delayMs)
    return () => {
      isLatest = false
      clearTimeout(waiting)
    }
  }, [query, delayMs, fieldId])

  return useMemo(() => rankFileResults(found, query).slice(0, most), [found, query, most])
}
