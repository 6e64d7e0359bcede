export interface DiffLine {
  type: 'hunk' | 'add' | 'remove' | 'context'
  content: string
  oldLine?: number
  newLine?: number
}

export interface LineCounts {
  /** All lines that are shown, with the headers of the hunks. */
  lines: number
  added: number
  removed: number
}

const HUNK_HEADER = /@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/
const AT = '@'.charCodeAt(0)
const PLUS = '+'.charCodeAt(0)
const MINUS = '-'.charCodeAt(0)
const BLANK = ' '.charCodeAt(0)
const TYPES = new Map<number, DiffLine['type']>([
  [AT, 'hunk'],
  [PLUS, 'add'],
  [MINUS, 'remove'],
  [BLANK, 'context'],
])

/** Where the header of the first hunk begins; the end when there is none. */
function hunksStart(patch: string): number {
  const found = patch.indexOf('\n@@')
  return found < 0 ? patch.length : found + 1
}

/** Calls back for each line of a hunk with the code of its first character. */
function forEachLine(patch: string, visit: (start: number, end: number, mark: number) => void) {
  for (let start = hunksStart(patch); start < patch.length; ) {
    const found = patch.indexOf('\n', start)
    const end = found < 0 ? patch.length : found
    const mark = patch.charCodeAt(start)
    // The note on a missing last line feed is no line.
    if (end > start && TYPES.has(mark)) visit(start, end, mark)
    start = end + 1
  }
}

export function countLines(patch: string): LineCounts & { headerLength: number } {
  const counts = { lines: 0, added: 0, removed: 0, headerLength: hunksStart(patch) }
  forEachLine(patch, (_start, _end, mark) => {
    counts.lines++
    if (mark === PLUS) counts.added++
    else if (mark === MINUS) counts.removed++
  })
  return counts
}

export interface DiffLines {
  /** Characters of the longest line. */
  columns: number
  at: (index: number) => DiffLine
}

/** The place and the numbers of every line; its text is cut out when it is drawn. */
export function readDiffLines(patch: string, count: number): DiffLines {
  const starts = new Uint32Array(count)
  const oldLines = new Uint32Array(count)
  const newLines = new Uint32Array(count)
  let columns = 0
  let index = 0
  let oldLine = 0
  let newLine = 0
  forEachLine(patch, (start, end, mark) => {
    starts[index] = start
    columns = Math.max(columns, end - start)
    if (mark === AT) {
      const [, old, next] = HUNK_HEADER.exec(patch.slice(start, end)) ?? []
      if (old !== undefined) {
        oldLine = Number(old)
        newLine = Number(next)
      }
    }
    oldLines[index] = oldLine
    newLines[index] = newLine
    if (mark === MINUS || mark === BLANK) oldLine++
    if (mark === PLUS || mark === BLANK) newLine++
    index++
  })
  return {
    columns,
    at(wanted) {
      const start = starts[wanted]!
      const end = patch.indexOf('\n', start)
      const text = patch.slice(start, end < 0 ? undefined : end)
      const type = TYPES.get(text.charCodeAt(0))!
      return {
        type,
        content: type === 'hunk' ? text : text.slice(1),
        ...((type === 'remove' || type === 'context') && { oldLine: oldLines[wanted] }),
        ...((type === 'add' || type === 'context') && { newLine: newLines[wanted] }),
      }
    },
  }
}
