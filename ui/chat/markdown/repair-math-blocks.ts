import type { ListItem, Nodes, Root } from 'mdast'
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
  /** The outermost one around it. */
  listItem: ListItem | undefined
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
  let from = 0
  // The rewritten part of the line at `from`.
  let head = ''
  let fences = 2
  let text = source
  let tree = whole
  let isLast = true

  for (;;) {
    const toSource = (offset: number) => from + offset - head.length
    const broken = brokenBlocks(tree, text)
    const decided = isLast ? broken : broken.filter(({ isOpen }) => !isOpen)
    const last = decided.at(-1)
    if (last) {
      for (const { repair, start, isOpen } of decided) {
        const edit = { start: toSource(start), end: toSource(start + repair.sourceLength) }
        edits.push({ ...edit, text: repair.replacement })
        if (isOpen) openFence = Math.min(openFence, edit.start)
      }
      from = toSource(last.start + last.repair.sourceLength)
      head = text.slice(last.restart, last.start) + last.repair.replacement
      fences = 2 * decided.length
    } else {
      if (isLast) break
      const lastBlock = tree.children.at(-1)
      const settled = lastBlock ? lineStart(text, startOf(lastBlock)) : text.length
      if (broken.length === 0 && settled > head.length) {
        from = toSource(settled)
        head = ''
      }
      fences *= 2
    }
    if (!source.includes(MATH_FENCE, from)) break
    const to = endAfterFences(source, from, fences)
    isLast = to === source.length
    text = head + source.slice(from, to)
    tree = parseMarkdown(text, singleDollarMath)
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

/**
 * The first broken block, and those whose place no repair before them can change: an item of a list
 * begins where it does, whatever the items before it hold.
 */
function brokenBlocks(tree: Root, text: string): BrokenBlock[] {
  const found: BrokenBlock[] = []
  let list: Nodes | undefined
  const end = text.trimEnd().length
  visitParents(tree, 'math', (node: MathBlock, ancestors) => {
    const parents = ancestors as Nodes[]
    const itemAt = parents.findIndex(
      ({ type }) => type === 'listItem' || type === 'footnoteDefinition',
    )
    const item = parents[itemAt]
    const listItem = item?.type === 'listItem' ? item : undefined
    const before = found.at(-1)
    if (before && (!listItem || parents[itemAt - 1] !== list || !isLastInItem(before, text))) {
      return EXIT
    }
    const start = startOf(node)
    const repair = repairMathBlock(text.slice(start, endOf(node)))
    if (!repair) return
    const restart = lineStart(text, item ? startOf(item) : start)
    const isOpen = repair.needsRest && endOf(node) >= end
    found.push({ repair, start, restart, listItem, isOpen })
    list = parents[itemAt - 1]
  })
  return found
}

/** Whether its repair shows the parser no other fence of the same item. */
const isLastInItem = ({ repair, start, listItem }: BrokenBlock, text: string) =>
  !!listItem && !text.slice(start + repair.sourceLength, endOf(listItem)).includes(MATH_FENCE)
