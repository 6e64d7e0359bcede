export interface GitLineMarker {
  /** Of the working file, from 1; one past its last line stands for its end. */
  line: number
  kind: 'added' | 'modified' | 'deleted'
}

const HUNK_HEADER = /^@@ -\d+(?:,\d+)? \+(\d+)(?:,(\d+))? @@/

/** The changed lines of a unified diff; removed ones are marked on the line that followed them. */
export function parseGitLineMarkers(diff: string): GitLineMarker[] {
  const markers: GitLineMarker[] = []
  let line = 1
  let isInHunk = false
  let added = 0
  let removed = 0

  function endRun(): void {
    for (let index = 0; index < added; index++) {
      markers.push({ line: line + index, kind: index < removed ? 'modified' : 'added' })
    }
    line += added
    if (removed > added) markers.push({ line, kind: 'deleted' })
    added = 0
    removed = 0
  }

  for (const text of diff.split('\n')) {
    const [, start, count] = HUNK_HEADER.exec(text) ?? []
    if (start !== undefined) {
      endRun()
      // The header of a pure deletion names the line before the gap.
      line = Math.max(1, Number(start) + (count === '0' ? 1 : 0))
      isInHunk = true
    } else if (text.startsWith('diff --git ')) {
      endRun()
      isInHunk = false
    } else if (isInHunk && text.startsWith('+')) {
      added++
    } else if (isInHunk && text.startsWith('-')) {
      removed++
    } else if (isInHunk && text.startsWith(' ')) {
      endRun()
      line++
    }
  }
  endRun()
  return markers
}
