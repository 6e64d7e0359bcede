import { foldText } from '../../../shared/text/fold-text'
import type { FileSearchResult } from '../../../shared/types/files'

/** By how well the name fits, then by how near the file lies. */
export function rankFileResults(results: FileSearchResult[], query: string): FileSearchResult[] {
  const wanted = foldText(query)
  const rank = ({ name }: FileSearchResult) => {
    const lower = foldText(name)
    if (lower === wanted) return 0
    if (lower.startsWith(wanted)) return 1
    return lower.includes(wanted) ? 2 : 3
  }
  return results.toSorted(
    (a, b) =>
      rank(a) - rank(b) ||
      a.relativePath.length - b.relativePath.length ||
      a.relativePath.localeCompare(b.relativePath),
  )
}
