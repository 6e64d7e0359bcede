import type { Nodes, Root } from 'mdast'
import type { Math as MathBlock } from 'mdast-util-math'
import { EXIT, visitParents } from 'unist-util-visit-parents'
import type { Edit } from './edits'
import { type MathBlockRepair, repairMathBlock } from './math-block'
import { MATH_FENCE } from './one-line-math'
import { endOf, lineStart, parseMarkdown, startOf } from './parse'

interface BrokenBlock {
  repair: MathBlockRepair
  start: number
  /** The nearest place before it from which parsing can go on and find the same structure. */
  restart: number
  /** Whether more text could still make it whole. */
  isOpen: boolean
}

export interface RepairedMath {
  edits: Edit[]
  /** The first fence that was shown as text only because its closing one has not come yet. */
  openFence: number
}

/**
 * `whole` is the source as it parses now. A broken block swallows what follows it, so each repair
 * shows new text to the parser. Parsing goes on from the repaired line, over as few formulas as the
 * next decision takes.
 */
export function repairMathBlocks(
  source: string,
  whole: Root,
  singleDollarMath: boolean,
): RepairedMath {
  const edits: Edit[] = []
  let openFence = Number.POSITIVE_INFINITY
  let from = firstBrokenBlock(whole, source)?.restart ?? source.length
  // The rewritten part of the line at `from`.
  let head = ''
  let fences = 4

  while (source.includes(MATH_FENCE, from)) {
    const to = endAfterFences(source, from, fences)
    const isLast = to === source.length
    const text = head + source.slice(from, to)
    const toSource = (offset: number) => from + offset - head.length
    const tree = parseMarkdown(text, singleDollarMath)
    const broken = firstBrokenBlock(tree, text)

    if (broken && (isLast || !broken.isOpen)) {
      const { repair, start, restart, isOpen } = broken
      const edit = { start: toSource(start), end: toSource(start + repair.sourceLength) }
      edits.push({ ...edit, text: repair.replacement })
      if (isOpen) openFence = Math.min(openFence, edit.start)
      head = text.slice(restart, start) + repair.replacement
      from = edit.end
      fences = 2
      continue
    }
    if (isLast) break
    const lastBlock = tree.children.at(-1)
    const settled = lastBlock ? lineStart(text, startOf(lastBlock)) : text.length
    if (!broken && settled > head.length) {
      from = toSource(settled)
      head = ''
    }
    fences *= 2
  }
  return { edits, openFence }
}

/** The end of the line that holds the last of so many fences. */
function endAfterFences(source: string, from: number, fences: number): number {
  let at = from
  for (let count = 0; count < fences; count++) {
    const fence = source.indexOf(MATH_FENCE, at)
    if (fence < 0) return source.length
    at = source.indexOf('\n', fence) + 1
    if (at === 0) return source.length
  }
  return at
}

function firstBrokenBlock(tree: Root, text: string): BrokenBlock | undefined {
  let found: BrokenBlock | undefined
  const end = text.trimEnd().length
  visitParents(tree, 'math', (node: MathBlock, ancestors) => {
    const start = startOf(node)
    const repair = repairMathBlock(text.slice(start, endOf(node)))
    if (!repair) return
    const item = (ancestors as Nodes[]).find(
      ({ type }) => type === 'listItem' || type === 'footnoteDefinition',
    )
    const restart = lineStart(text, item ? startOf(item) : start)
    found = { repair, start, restart, isOpen: repair.needsRest && endOf(node) >= end }
    return EXIT
  })
  return found
}
