import type { Html, Nodes, RootContent } from 'mdast'
import { textPieces } from '../../controls/text-pieces'
import { TooCostlyText } from './step-count'

/** The parser reads all cells of a row before it could tell. */
const WIDE_ROW = /(?:\|[^|\n]*){400}/
const MAX_LINE_LENGTH = 50_000
const LONG_LINE = new RegExp(`^.{${MAX_LINE_LENGTH}}`, 'm')
/** Code may have lines of any length, and so may an address that holds a whole picture. */
const MAY_BE_LONG = /`{3}|~{3}|\][(:]/
/** More elements in one block hold the page while it lays them out. */
const MAX_NODES = 10_000
const MAX_COLUMNS = 200
const MAX_DEPTH = 200
/** The parser names the place in the text as it was repaired, which may be another. */
const MAX_ATTEMPTS = 3

/** Shown as it is written. */
export const plainText = (value: string): Html => ({ type: 'html', value })

/** The same for a text of any length, in pieces that show without a gap. */
export const plainPieces = (text: string, continues: boolean): Html[] =>
  textPieces(text).map((piece, index) => ({
    ...plainText(piece),
    ...((continues || index > 0) && {
      data: { hProperties: { className: ['markdown-plain', 'markdown-next'] } },
    }),
  }))

/**
 * Reads a text, or only what stands before a paragraph that would hold the page. Answers how much
 * of the text was read.
 */
export function readAffordable<Result>(
  text: string,
  read: (text: string) => Result,
): { result: Result | undefined; length: number } {
  const wideRow = text.search(WIDE_ROW)
  let length = Math.min(longLine(text), wideRow < 0 ? text.length : wideRow)
  if (length < text.length) length = paragraphBefore(text, length)
  for (let attempt = 0; attempt < MAX_ATTEMPTS && length > 0; attempt++) {
    try {
      return { result: read(text.slice(0, length)), length }
    } catch (error) {
      if (!(error instanceof TooCostlyText)) throw error
      const limit = attempt === 0 ? length - 1 : length / 2
      length = paragraphBefore(text, Math.min(error.offset, limit))
    }
  }
  return { result: text ? undefined : read(text), length: 0 }
}

/** The parser would go through all of it before it could tell. */
function longLine(text: string): number {
  const at = text.search(LONG_LINE)
  return at < 0 || MAY_BE_LONG.test(text.slice(0, at + MAX_LINE_LENGTH)) ? text.length : at
}

function paragraphBefore(text: string, offset: number): number {
  const blankLine = offset > 0 ? text.lastIndexOf('\n\n', offset - 1) : -1
  return blankLine < 0 ? 0 : Math.min(blankLine + 2, offset)
}

export function isTooLarge(block: RootContent): boolean {
  let nodes = 0
  const visit = (node: Nodes, depth: number): boolean => {
    if (!('children' in node)) return false
    nodes += node.children.length
    return (
      nodes > MAX_NODES ||
      depth > MAX_DEPTH ||
      (node.type === 'tableRow' && node.children.length > MAX_COLUMNS) ||
      node.children.some((child) => visit(child, depth + 1))
    )
  }
  return visit(block, 1)
}
