/*
 * Finds LaTeX delimiters in the prose of a Markdown text and returns the edits that turn them into
 * dollar math. The syntax tree serves to leave out code, links, existing math and the like; the
 * stretches between them are searched one by one. The edits come in source order without overlap,
 * as `applyEdits` needs them.
 */
import type { Nodes, Root } from 'mdast'
import type { Edit } from './edits'
import { DISPLAY_MATH_MARK, INLINE_MATH_MARK, oneLineMath } from './one-line-math'
import { endOf, startOf } from './parse'

const VERBATIM_NODE_TYPES = new Set<Nodes['type']>([
  'code',
  'inlineCode',
  'math',
  'inlineMath',
  'html',
  'link',
  'linkReference',
  'image',
  'imageReference',
  'definition',
])

const CLOSERS: Record<string, string> = { '(': ')', '[': ']' }

/** Turns `\(…\)` and `\[…\]` in running text into dollar math. */
export function convertLatexDelimiters(markdown: string, tree: Root): Edit[] {
  return proseSegments(tree, markdown.length).flatMap(([from, to]) =>
    convertSegment(markdown, from, to),
  )
}

function proseSegments(tree: Root, length: number): [number, number][] {
  const segments: [number, number][] = []
  let from = 0
  // Visits the nodes in document order, and `from` stands at the end of the last verbatim node, so
  // each segment begins where that node stopped.
  const visit = (node: Nodes) => {
    // Addresses that the parser links only afterwards have no place in the text.
    if (VERBATIM_NODE_TYPES.has(node.type) && node.position) {
      if (startOf(node) > from) segments.push([from, startOf(node)])
      from = endOf(node)
    } else if ('children' in node) {
      node.children.forEach(visit)
    }
  }
  visit(tree)
  if (length > from) segments.push([from, length])
  return segments
}

function convertSegment(markdown: string, from: number, to: number): Edit[] {
  // Taken in pairs, so that an escaped backslash escapes nothing itself.
  const delimiters = [...markdown.slice(from, to).matchAll(/\\(.)/gs)]
    .map((match) => ({ at: from + match.index, sign: match[1]! }))
    .filter(({ sign }) => '()[]'.includes(sign))

  // For each delimiter, the next one of either closing sign behind it.
  const next: Record<string, number>[] = []
  // Filled from the back, so one pass is enough: an entry is stored before its own delimiter is
  // added and thus holds what lies behind it.
  let ahead: Record<string, number> = {}
  for (let index = delimiters.length - 1; index >= 0; index--) {
    next[index] = ahead
    const { at, sign } = delimiters[index]!
    ahead = { ...ahead, [sign]: at }
  }

  const edits: Edit[] = []
  let done = from
  delimiters.forEach(({ at, sign }, index) => {
    const closer = CLOSERS[sign]
    const close = closer && next[index]![closer]
    // Skips closing signs, openers without a closer, and delimiters inside a pair already
    // converted.
    if (!close || at < done) return
    const text = toMathFence(markdown, at, close, sign === '[')
    if (text === null) return
    // A delimiter has two characters: for `\(x\)` at 0 the closer is at 3, and the edit ends at 5.
    done = close + 2
    edits.push({ start: at, end: done, text })
  })
  return edits
}

function toMathFence(markdown: string, open: number, close: number, isDisplay: boolean) {
  // Next to a dollar sign, the inserted dollars would run together with it.
  if (markdown[open - 1] === '$' || markdown[close + 2] === '$') return null
  const mark = isDisplay ? DISPLAY_MATH_MARK : INLINE_MATH_MARK
  return oneLineMath(markdown.slice(open + 2, close), isDisplay, mark)
}
