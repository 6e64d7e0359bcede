import type { Root, RootContent } from 'mdast'
import { EXIT, visitParents } from 'unist-util-visit-parents'
import { isTooLarge, plainPieces, plainText, readAffordable } from './costly-text'
import { readLeadingCode } from './leading-code'
import { type ParsedMarkdown, parseWithMath } from './normalize-math'
import { endOf, lineStart, startOf } from './parse'
import { placeMath } from './place-math'

const DANGLING_LATEX_OPENER = /\\[([]\s*$/
/** Shorter code the parser reads by itself. */
const LONG_CODE = 4000

/** A parsed text, its blocks ready to be drawn one by one. */
export interface MarkdownDocument {
  content: string
  singleDollarMath: boolean
  blocks: RootContent[][]
  /** So many blocks, made from so much text, stay as they are whatever is added at the end. */
  settledBlocks: number
  settledLength: number
  /** What the last part took the parser, and will take it again when there is more text. */
  steps: number
  /** From this block on the text shows as it is written, since reading it takes too long. */
  plainFrom?: number
}

type Read = Pick<MarkdownDocument, 'blocks' | 'singleDollarMath' | 'plainFrom'>

/** Shows the text as it is written after so much of it. */
export function endPlain(
  content: string,
  { blocks: read, singleDollarMath, plainFrom = read.length }: Read,
  length: number,
): MarkdownDocument {
  const pieces = plainPieces(content.slice(length), read.length > plainFrom)
  const blocks = [...read, ...pieces.map((piece) => [piece])]
  return {
    content,
    singleDollarMath,
    blocks,
    settledBlocks: blocks.length - 1,
    settledLength: content.length - pieces.at(-1)!.value.length,
    steps: 0,
    plainFrom,
  }
}

/** Reads all of the text, or up to the end of a long code block. `previous` is of its start. */
export function readOn(
  content: string,
  singleDollarMath: boolean,
  previous?: MarkdownDocument,
): MarkdownDocument {
  const from = previous?.settledLength ?? 0
  const settled = previous?.blocks.slice(0, previous.settledBlocks) ?? []
  const plainAfter = (blocks: RootContent[][], length: number) =>
    endPlain(content, { blocks, singleDollarMath, plainFrom: previous?.plainFrom }, length)
  if (previous?.plainFrom !== undefined) return plainAfter(settled, from)

  const document = { content, singleDollarMath, steps: 0 }
  const rest = content.slice(from)
  const { code, end } = readLeadingCode(rest) ?? {}
  if (code && !end) {
    const blocks = [...settled, [code]]
    return { ...document, blocks, settledBlocks: settled.length, settledLength: from }
  }
  if (code && end && end > LONG_CODE) {
    const settledLength = from + end
    const blocks = [...settled, [code]]
    const read = content.slice(0, settledLength)
    return { ...document, content: read, blocks, settledBlocks: blocks.length, settledLength }
  }

  const { result: parsed, length } = readAffordable(rest, (affordable) =>
    parseWithMath(affordable, singleDollarMath),
  )
  if (!parsed) return plainAfter(settled, from)
  const { tree, text, toSource } = parsed
  const refersAcross = hasDefinitions(tree)
  if (refersAcross && from > 0) return readOn(content, singleDollarMath)

  const cut = refersAcross ? 0 : lastSettledCut(parsed)
  placeMath(tree, text)
  const cutAt = cut && toSource(lineStart(text, startOf(tree.children[cut]!)))
  const asWritten = (block: RootContent) =>
    plainText(rest.slice(toSource(startOf(block)), toSource(endOf(block))))
  const drawable = tree.children.map((block) => (isTooLarge(block) ? asWritten(block) : block))
  const blocks = [...settled, ...(refersAcross ? [drawable] : drawable.map((block) => [block]))]
  if (length < rest.length) return plainAfter(blocks, from + length)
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
      (isAfterBlankLine || isFencedCode(tree.children[index]!, text)) &&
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
  node.type === 'code' && !isFencedCode(node, text)

const isFencedCode = (node: RootContent, text: string) =>
  node.type === 'code' && '`~'.includes(text.charAt(startOf(node)))
