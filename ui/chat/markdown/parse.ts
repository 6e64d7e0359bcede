import type { Nodes, Root } from 'mdast'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import { unified } from 'unified'
import { endBareAddresses } from './bare-addresses'
import { parserBounds } from './parser-bounds'

const parserFor = (singleDollarTextMath: boolean) =>
  unified()
    .use(remarkParse)
    // Chinese and Japanese write ranges with a tilde, and no blank after a sign.
    .use(remarkGfm, { singleTilde: false })
    .use(remarkCjkFriendly)
    .use(remarkMath, { singleDollarTextMath })
    .use(function boundParser() {
      this.data().micromarkExtensions?.push(parserBounds)
    })
    .freeze()

const doubleDollar = parserFor(false)
const singleDollar = parserFor(true)

export function parseMarkdown(markdown: string, singleDollarMath: boolean): Root {
  const tree = (singleDollarMath ? singleDollar : doubleDollar).parse(markdown)
  endBareAddresses(tree, markdown)
  return tree
}

/** The parser gives every node its place in the text. */
export const startOf = (node: Nodes) => node.position!.start.offset!
export const lineStart = (text: string, offset: number) => text.lastIndexOf('\n', offset - 1) + 1
export const endOf = (node: Nodes) => node.position!.end.offset!
