import type { Nodes, Root } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import { unified } from 'unified'

const parserFor = (singleDollarTextMath: boolean) =>
  unified().use(remarkParse).use(remarkGfm).use(remarkMath, { singleDollarTextMath }).freeze()

const doubleDollar = parserFor(false)
const singleDollar = parserFor(true)

export function parseMarkdown(markdown: string, singleDollarMath: boolean): Root {
  return (singleDollarMath ? singleDollar : doubleDollar).parse(markdown)
}

/** The parser gives every node its place in the text. */
export const startOf = (node: Nodes) => node.position!.start.offset!
export const lineStart = (text: string, offset: number) => text.lastIndexOf('\n', offset - 1) + 1
export const endOf = (node: Nodes) => node.position!.end.offset!
