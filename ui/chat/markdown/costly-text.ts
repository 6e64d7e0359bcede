import type { Html, Nodes, RootContent } from 'mdast'
import { TooCostlyText } from './parser-bounds'

/** More cells or lines take the parser longer than a reader waits. */
const MAX_PIPES = 10_000
const MAX_LINES = 30_000
const WIDE_ROW = /(?:\|[^|\n]*){400}/
/** More elements in one block hold the page while it lays them out. */
const MAX_NODES = 10_000
const MAX_COLUMNS = 200
/** The parser names the place in the text as it was repaired, which may be another. */
const MAX_ATTEMPTS = 4

/** Shown as it is written. */
export const plainText = (value: string): Html => ({ type: 'html', value })

/**
 * Reads a text, or only what stands before a paragraph that would hold the page. Answers how much
 * of the text was read.
 */
export function readAffordable<Result>(
  text: string,
  read: (text: string) => Result,
): { result: Result | undefined; length: number } {
  const wideRow = text.search(WIDE_ROW)
  let length = Math.min(
    wideRow < 0 ? text.length : wideRow,
    placeOf('|', MAX_PIPES, text),
    placeOf('\n', MAX_LINES, text),
  )
  if (length < text.length) length = paragraphBefore(text, length)
  for (let attempt = 0; attempt < MAX_ATTEMPTS && length > 0; attempt++) {
    try {
      return { result: read(text.slice(0, length)), length }
    } catch (error) {
      if (!(error instanceof TooCostlyText)) throw error
      length = paragraphBefore(text, Math.min(error.offset, length - 1))
    }
  }
  return { result: text ? undefined : read(text), length: 0 }
}

function paragraphBefore(text: string, offset: number): number {
  const blankLine = offset > 0 ? text.lastIndexOf('\n\n', offset - 1) : -1
  return blankLine < 0 ? 0 : Math.min(blankLine + 2, offset)
}

function placeOf(sign: string, count: number, text: string): number {
  let at = -1
  for (let found = 0; found < count; found++) {
    at = text.indexOf(sign, at + 1)
    if (at < 0) return text.length
  }
  return at
}

export function isTooLarge(block: RootContent): boolean {
  let nodes = 0
  const visit = (node: Nodes): boolean => {
    if (!('children' in node)) return false
    nodes += node.children.length
    return (
      nodes > MAX_NODES ||
      (node.type === 'tableRow' && node.children.length > MAX_COLUMNS) ||
      node.children.some(visit)
    )
  }
  return visit(block)
}
