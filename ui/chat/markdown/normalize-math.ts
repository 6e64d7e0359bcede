import type { Root } from 'mdast'
import { applyEdits, sourceOffset } from './edits'
import { convertLatexDelimiters } from './latex-delimiters'
import { MATH_FENCE } from './one-line-math'
import { parseMarkdown } from './parse'
import { repairMathBlocks } from './repair-math-blocks'

export interface ParsedMarkdown {
  /** The text as it was parsed, its math in the renderer's own syntax. */
  text: string
  tree: Root
  toSource: (offset: number) => number
  /** From here on in the source, text still to come may change what was parsed. */
  openFence: number
}

/** Models write math in more ways than the parser reads as intended; it is rewritten first. */
export function parseWithMath(markdown: string, singleDollarMath: boolean): ParsedMarkdown {
  const hasLatex = markdown.includes('\\(') || markdown.includes('\\[')
  const { edits, openFence } = markdown.includes(MATH_FENCE)
    ? repairMathBlocks(markdown, singleDollarMath)
    : { edits: [], openFence: Number.POSITIVE_INFINITY }

  const repaired = applyEdits(markdown, edits)
  const tree = parseMarkdown(repaired, singleDollarMath)
  const conversions = hasLatex ? convertLatexDelimiters(repaired, tree) : []
  const text = applyEdits(repaired, conversions)
  return {
    text,
    tree: conversions.length ? parseMarkdown(text, singleDollarMath) : tree,
    toSource: (offset) => sourceOffset(sourceOffset(offset, conversions), edits),
    openFence,
  }
}

export function normalizeMathDelimiters(markdown: string, singleDollarMath: boolean): string {
  return parseWithMath(markdown, singleDollarMath).text
}
