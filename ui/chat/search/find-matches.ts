export interface TextMatch {
  start: number
  end: number
}

/**
 * Matches of a text in another, whatever their letter case; none overlaps the next. Offsets are
 * those of the original, also where a character grows when it is lower-cased.
 */
export function findMatches(text: string, query: string): TextMatch[] {
  const needle = query.toLowerCase()
  if (needle === '') return []
  const lower = text.toLowerCase()
  const offsets = lower.length === text.length ? undefined : lowerCaseOffsets(text)
  const matches: TextMatch[] = []
  for (let at = lower.indexOf(needle); at >= 0; at = lower.indexOf(needle, at + needle.length)) {
    const end = at + needle.length
    matches.push({ start: offsets?.[at] ?? at, end: offsets ? endOffset(offsets, end) : end })
  }
  return matches
}

/** For each place in the lower-cased text, the place of its character in the original. */
function lowerCaseOffsets(text: string): number[] {
  const offsets: number[] = []
  let at = 0
  for (const character of text) {
    const { length } = character.toLowerCase()
    for (let index = 0; index < length; index++) {
      offsets.push(at + Math.min(index, character.length - 1))
    }
    at += character.length
  }
  offsets.push(at)
  return offsets
}

/** A match that ends inside a character takes the whole of it. */
function endOffset(offsets: number[], end: number): number {
  let next = end
  while (next < offsets.length - 1 && offsets[next] === offsets[end - 1]) next++
  return offsets[next]!
}

/** Formulas as screen readers get them, and buttons that show under the pointer only. */
const NOT_DRAWN = '.katex-mathml, .visually-hidden, .chat-actions'

const drawnText = (node: Node) => {
  if (!(node instanceof Element)) return NodeFilter.FILTER_ACCEPT
  return node.matches(NOT_DRAWN) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
}

/** Every match in the drawn text of an element, in document order. */
export function findRanges(container: Element, query: string): Range[] {
  if (query === '') return []
  const ranges: Range[] = []
  const shown = NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT
  const texts = document.createTreeWalker(container, shown, drawnText)
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const text = node.nodeValue ?? ''
    if (text.trim() === '') continue
    for (const { start, end } of findMatches(text, query)) {
      const range = document.createRange()
      range.setStart(node, start)
      range.setEnd(node, end)
      ranges.push(range)
    }
  }
  return ranges
}
