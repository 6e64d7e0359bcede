import type { Root, RootContent } from 'mdast'
import { EXIT, visitParents } from 'unist-util-visit-parents'
import { isTooLarge, plainPieces, plainText, readAffordable } from './costly-text'
import { type ParsedMarkdown, parseWithMath } from './normalize-math'
import { readOpenCode } from './open-code'
import { endOf, lineStart, startOf } from './parse'
import { placeMath } from './place-math'

const DANGLING_LATEX_OPENER = /\\[([]\s*$/

/** A parsed text, its blocks ready to be drawn one by one. */
export interface MarkdownDocument {
  content: string
  singleDollarMath: boolean
  blocks: RootContent[][]
  /** So many blocks, made from so much text, stay as they are whatever is added at the end. */
  settledBlocks: number
  settledLength: number
  /** From this block on the text shows as it is written, since reading it takes too long. */
  plainFrom?: number
}

/**
 * Parses a text anew or, when it continues the text of `previous`, from its last blocks on. Settled
 * blocks are then the same objects as before, so that their views need no new drawing.
 */
export function parseDocument(
  content: string,
  singleDollarMath: boolean,
  previous?: MarkdownDocument,
): MarkdownDocument {
  const continues =
    previous?.singleDollarMath === singleDollarMath &&
    content.startsWith(previous.content.slice(0, previous.settledLength))
  const from = continues ? previous.settledLength : 0
  const settled = continues ? previous.blocks.slice(0, previous.settledBlocks) : []

  const document = { content, singleDollarMath }
  const rest = content.slice(from)
  const endPlain = (
    before: RootContent[][],
    length: number,
    plainFrom = before.length,
  ): MarkdownDocument => {
    const pieces = plainPieces(content.slice(length), before.length > plainFrom)
    const blocks = [...before, ...pieces.map((piece) => [piece])]
    return {
      ...document,
      blocks,
      settledBlocks: blocks.length - 1,
      settledLength: content.length - pieces.at(-1)!.value.length,
      plainFrom,
    }
  }
  if (continues && previous.plainFrom !== undefined) {
    return endPlain(settled, from, previous.plainFrom)
  }

  const code = readOpenCode(rest)
  if (code) {
    const blocks = [...settled, [code]]
    return { ...document, blocks, settledBlocks: settled.length, settledLength: from }
  }

  const { result: parsed, length } = readAffordable(rest, (affordable) =>
    parseWithMath(affordable, singleDollarMath),
  )
  if (!parsed) return endPlain(settled, from)
  const { tree, text, toSource } = parsed
  if (hasDefinitions(tree)) {
    // Links and footnotes anywhere in the text may refer to them.
    if (from > 0) return parseDocument(content, singleDollarMath)
    placeMath(tree, text)
    if (length < rest.length) return endPlain([tree.children], length)
    return { ...document, blocks: [tree.children], settledBlocks: 0, settledLength: 0 }
  }

  const cut = lastSettledCut(parsed)
  placeMath(tree, text)
  const cutAt = cut && toSource(lineStart(text, startOf(tree.children[cut]!)))
  const asWritten = (block: RootContent) =>
    plainText(rest.slice(toSource(startOf(block)), toSource(endOf(block))))
  const blocks = [
    ...settled,
    ...tree.children.map((block) => [isTooLarge(block) ? asWritten(block) : block]),
  ]
  if (length < rest.length) return endPlain(blocks, from + length)
  return {
    ...document,
    blocks,
    settledBlocks: settled.length + cut,
    settledLength: from + cutAt,
  }
}

function hasDefinitions(tree: Root): boolean {
  let found = false
  visitParents(tree, ['definition', 'footnoteDefinition'], () => {
    found = true
    return EXIT
  })
  return found
}

/** How many of the first blocks no later text can change. */
function lastSettledCut({ tree, text, toSource, openFence }: ParsedMarkdown): number {
  for (let index = tree.children.length - 1; index > 0; index--) {
    const before = tree.children[index - 1]!
    const start = lineStart(text, startOf(tree.children[index]!))
    const isFirstLineWhole = text.includes('\n', start)
    const gap = text.slice(endOf(before), start)
    const isAfterBlankLine = gap.indexOf('\n') !== gap.lastIndexOf('\n')
    if (
      isFirstLineWhole &&
      isAfterBlankLine &&
      toSource(start) <= openFence &&
      !isIndentedCode(before, text) &&
      !DANGLING_LATEX_OPENER.test(text.slice(startOf(before), endOf(before)))
    ) {
      return index
    }
  }
  return 0
}

/** The parser reads some blocks differently right after one. */
const isIndentedCode = (node: RootContent, text: string) =>
  node.type === 'code' && !'`~'.includes(text.charAt(startOf(node)))
