import type { Root } from 'mdast'
import { applyEdits, sourceOffset } from './edits'
import { convertLatexDelimiters } from './latex-delimiters'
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
  const asWritten = parseMarkdown(markdown, singleDollarMath)
  const { edits, openFence } = repairMathBlocks(markdown, asWritten, singleDollarMath)
  const repaired = applyEdits(markdown, edits)
  const tree = edits.length ? parseMarkdown(repaired, singleDollarMath) : asWritten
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
