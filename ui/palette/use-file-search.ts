import { useEffect, useState } from 'react'
import type { FileSearchResult } from '../../shared/types/files'
import { rankFileResults } from '../files/search-results'

const MAX_FILE_RESULTS = 8
const FILE_SEARCH_DEBOUNCE_MS = 150
const NO_FILES: FileSearchResult[] = []

/** The workspace's files by name; those of the last query stay until the new ones are there. */
export function useFileSearch(query: string): FileSearchResult[] {
  const [files, setFiles] = useState(NO_FILES)

  useEffect(() => {
    if (!query) {
      setFiles(NO_FILES)
      return
    }
    let isLatest = true
    const waiting = setTimeout(async () => {
      const found = await window.vellDesktop.files.search(query).catch(() => NO_FILES)
      if (isLatest) setFiles(rankFileResults(found, query).slice(0, MAX_FILE_RESULTS))
    }, FILE_SEARCH_DEBOUNCE_MS)
    return () => {
      isLatest = false
      clearTimeout(waiting)
    }
  }, [query])

  return files
}
