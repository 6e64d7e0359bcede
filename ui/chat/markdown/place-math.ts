import type { Nodes, Parents, Root, Text } from 'mdast'
import type { InlineMath } from 'mdast-util-math'
import { DISPLAY_MATH_MARK, INLINE_MATH_MARK, MATH_FENCE } from './one-line-math'
import { endOf, startOf } from './parse'

const DISPLAY_MATH_CLASSES = ['language-math', 'math-display']

const ALONE_LINE_LEAD = /^[ \t]*(?:>[ \t]*)*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)?$/
const ALONE_LINE_TRAIL = /^[ \t]*[.,;:!?]?[ \t]*$/

/** Decides which math between dollars is a formula of its own, which stays in the line, and which
 * is no math at all but a sum of money. */
export function placeMath(tree: Root, source: string): void {
  const visit = (parent: Parents) => {
    parent.children.forEach((child: Nodes, index) => {
      if (child.type === 'inlineMath') {
        ;(parent.children as Nodes[])[index] = placeInlineMath(child, source)
      } else if ('children' in child) visit(child)
    })
  }
  visit(tree)
}

function placeInlineMath(node: InlineMath, source: string): InlineMath | Text {
  if (takeMark(node, DISPLAY_MATH_MARK)) return asDisplayMath(node)
  if (takeMark(node, INLINE_MATH_MARK)) return node
  const [start, end] = [startOf(node), endOf(node)]
  if (!source.startsWith(MATH_FENCE, start)) return node
  if (isAloneOnLine(source, start, end)) return asDisplayMath(node)
  return { type: 'text', value: source.slice(start, end) }
}

function takeMark(node: InlineMath, mark: string): boolean {
  if (!node.value.startsWith(mark)) return false
  node.value = node.value.slice(mark.length)
  node.data = { ...node.data, hChildren: [{ type: 'text', value: node.value }] }
  return true
}

function asDisplayMath(node: InlineMath): InlineMath {
  node.data = { ...node.data, hProperties: { className: DISPLAY_MATH_CLASSES } }
  return node
}

function isAloneOnLine(source: string, start: number, end: number): boolean {
  const lineStart = source.lastIndexOf('\n', start - 1) + 1
  const lineFeed = source.indexOf('\n', end)
  const lineEnd = lineFeed < 0 ? source.length : lineFeed
  return (
    ALONE_LINE_LEAD.test(source.slice(lineStart, start)) &&
    ALONE_LINE_TRAIL.test(source.slice(end, lineEnd))
  )
}
