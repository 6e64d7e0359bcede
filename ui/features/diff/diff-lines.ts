import { visibleCode } from '../../../shared/text/visible-text'

export interface DiffLine {
  type: 'hunk' | 'add' | 'remove' | 'context'
  content: string
  oldLine?: number
  newLine?: number
}

/** A place in a patch, with the numbers that the next line has in the old and in the new file. */
interface Place {
  start: number
  oldLine: number
  newLine: number
}

/** What is known of a patch that has been gone through once. */
export interface LineIndex {
  /** Where the first hunk begins. */
  headerLength: number
  /** All lines that are shown, with the headers of the hunks. */
  lines: number
  added: number
  removed: number
  /** Characters of the longest line. */
  columns: number
  /** Of every so many lines the first, from which those after it are found. */
  places: Place[]
}

const LINES_A_PLACE = 256
const HUNK_HEADER = /@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/
const AT = '@'.charCodeAt(0)
const PLUS = '+'.charCodeAt(0)
const MINUS = '-'.charCodeAt(0)
const BLANK = ' '.charCodeAt(0)

/** Calls back for each line of a hunk with the code of its first character, until it answers false. */
function walk(
  patch: string,
  { start, oldLine, newLine }: Place,
  visit: (mark: number, end: number, place: Place) => boolean | undefined,
): void {
  const place = { start, oldLine, newLine }
  while (place.start < patch.length) {
    const found = patch.indexOf('\n', place.start)
    const end = found < 0 ? patch.length : found
    const mark = patch.charCodeAt(place.start)
    // The note on a missing last line feed is no line, nor is an empty one.
    if (mark === BLANK || mark === PLUS || mark === MINUS || mark === AT) {
      if (mark === AT) {
        const [, old, next] = HUNK_HEADER.exec(patch.slice(place.start, end)) ?? []
        if (old !== undefined) {
          place.oldLine = Number(old)
          place.newLine = Number(next)
        }
      }
      if (visit(mark, end, place) === false) return
      if (mark === MINUS || mark === BLANK) place.oldLine++
      if (mark === PLUS || mark === BLANK) place.newLine++
    }
    place.start = end + 1
  }
}

export function indexLines(patch: string): LineIndex {
  const found = patch.indexOf('\n@@')
  const headerLength = found < 0 ? patch.length : found + 1
  const index: LineIndex = { headerLength, lines: 0, added: 0, removed: 0, columns: 0, places: [] }
  walk(patch, { start: headerLength, oldLine: 0, newLine: 0 }, (mark, end, place) => {
    if (index.lines % LINES_A_PLACE === 0) index.places.push({ ...place })
    index.lines++
    if (mark === PLUS) index.added++
    else if (mark === MINUS) index.removed++
    if (end - place.start > index.columns) index.columns = end - place.start
    return undefined
  })
  return index
}

/** The lines from the first up to, but not with, the last. */
export function readDiffLines(
  patch: string,
  { places }: Pick<LineIndex, 'places'>,
  first: number,
  last: number,
): DiffLine[] {
  const nearest = Math.floor(first / LINES_A_PLACE)
  const from = places[nearest]
  if (!from || last <= first) return []
  const lines: DiffLine[] = []
  let index = nearest * LINES_A_PLACE
  walk(patch, from, (mark, end, { start, oldLine, newLine }) => {
    if (index++ < first) return undefined
    if (mark === AT) lines.push({ type: 'hunk', content: patch.slice(start, end) })
    else {
      const content = patch.slice(start + 1, end)
      if (mark === PLUS) lines.push({ type: 'add', content, newLine })
      else if (mark === MINUS) lines.push({ type: 'remove', content, oldLine })
      else lines.push({ type: 'context', content, oldLine, newLine })
    }
    return index < last
  })
  return lines
}

/** A line may be a whole program in one; to draw all of it would hold up the page. */
export const MAX_SHOWN_CHARS = 5000

export const shownText = (content: string): string =>
  visibleCode(content.length > MAX_SHOWN_CHARS ? `${content.slice(0, MAX_SHOWN_CHARS)}…` : content)
