import { foldText } from '../../../shared/text/fold-text'

export interface TextMatch {
  start: number
  end: number
}

/**
 * Matches of a text in another, however their letters are written; none overlaps the next. Offsets
 * are those of the original, also where folding makes it longer or shorter.
 */
export function findMatches(text: string, query: string): TextMatch[] {
  const needle = foldText(query)
  if (needle === '') return []
  const folded = foldText(text)
  if (!folded.includes(needle)) return []
  const offsets =
    folded === text.toLowerCase() && folded.length === text.length ? undefined : foldedOffsets(text)
  const matches: TextMatch[] = []
  for (let at = folded.indexOf(needle); at >= 0; at = folded.indexOf(needle, at + needle.length)) {
    const end = at + needle.length
    matches.push({ start: offsets?.[at] ?? at, end: offsets ? endOffset(offsets, end) : end })
  }
  return matches
}

/** Letters with all that may melt into one of them, as accents and the parts of Korean syllables. */
const LETTERS = /[\u1100-\u115f][\u1160-\u11a7]?[\u11a8-\u11ff]?|\P{M}\p{M}*|\p{M}+/gu

/** For each place in the folded text, the place of its character in the original. */
function foldedOffsets(text: string): number[] {
  const offsets: number[] = []
  for (const { 0: letter, index } of text.matchAll(LETTERS)) {
    const { length } = foldText(letter)
    for (let part = 0; part < length; part++) {
      offsets.push(length === letter.length ? index + part : index)
    }
  }
  offsets.push(text.length)
  return offsets
}

/** A match that ends inside a character takes the whole of it. */
function endOffset(offsets: number[], end: number): number {
  let next = end
  while (next < offsets.length - 1 && offsets[next] === offsets[end - 1]) next++
  return offsets[next]!
}

/** What only screen readers get. */
const NOT_DRAWN = '.katex-mathml, .visually-hidden'

const drawnText = (node: Node) => {
  if (!(node instanceof Element)) return NodeFilter.FILTER_ACCEPT
  return node.matches(NOT_DRAWN) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
}

/** A line of code, whose words are coloured one by one; elsewhere a match keeps to its text. */
const CODE_LINE = '.code-line-text, .chat-diff-line > :last-child'

/** The drawn texts of an element, in document order, each with the pieces it is made of. */
function drawnTexts(container: Element): Text[][] {
  const shown = NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT
  const walker = document.createTreeWalker(container, shown, drawnText)
  const texts: Text[][] = []
  let last: Element | null = null
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    const line = node.parentElement?.closest(CODE_LINE) ?? null
    if (line && line === last) texts.at(-1)!.push(node)
    else texts.push([node])
    last = line
  }
  return texts
}

/** Every match in the drawn text of an element, in document order. */
export function findRanges(container: Element, query: string): Range[] {
  if (query === '') return []
  const ranges: Range[] = []
  for (const pieces of drawnTexts(container)) {
    const text = pieces.map(({ data }) => data).join('')
    if (text.trim() === '') continue
    for (const { start, end } of findMatches(text, query)) {
      const range = document.createRange()
      range.setStart(...placeIn(pieces, start))
      // From the last character, so that a match doesn't reach into the piece behind it.
      const [piece, offset] = placeIn(pieces, end - 1)
      range.setEnd(piece, offset + 1)
      ranges.push(range)
    }
  }
  return ranges
}

function placeIn(pieces: Text[], offset: number): [Text, number] {
  let before = 0
  for (const piece of pieces) {
    if (offset < before + piece.length) return [piece, offset - before]
    before += piece.length
  }
  const last = pieces.at(-1)!
  return [last, last.length]
}
