import type { RootContent } from 'mdast'
import { memo, useLayoutEffect } from 'react'
import { useFilling } from '../rows/row-filler'
import { MarkdownBlock } from './draw-blocks'

const LINE_PX = 23
const LINE_CHARS = 95
const GAP_PX = 11

/** As last seen, by a part's first block, which a finished answer shares with the one that streamed. */
const heights = new WeakMap<RootContent[], number>()

/** Some blocks of a text. A text of many screens is drawn part by part, as it is read. */
export const MarkdownPart = memo(
  function MarkdownPart({ blocks, isDrawnAtOnce, isGrowing }: PartProps) {
    const [part, isFilled] = useFilling(isDrawnAtOnce)
    const first = blocks[0]!

    // The view that this one takes the place of has just left, and its heights are known only now.
    useLayoutEffect(() => {
      if (!part.current) return
      const { style } = part.current
      if (isFilled) style.height = ''
      // What grows is in sight, and the browser remembers its height.
      if (isFilled && isGrowing) return
      const height = `${heights.get(first) ?? estimate(blocks)}px`
      if (!isFilled) style.height = height
      style.containIntrinsicHeight = `auto ${height}`
    }, [part, isFilled, isGrowing, first, blocks])

    useLayoutEffect(() => {
      const element = part.current
      if (!isGrowing || !isFilled || !element) return
      // Asking the element when it leaves would lay out the page in the midst of its change.
      const observer = new ResizeObserver(([entry]) => {
        heights.set(first, entry!.borderBoxSize[0]!.blockSize)
      })
      observer.observe(element)
      return () => observer.disconnect()
    }, [part, isGrowing, isFilled, first])

    return (
      <div ref={part} className="markdown-part">
        {isFilled &&
          blocks.map((nodes, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever added at the end
            <MarkdownBlock key={index} nodes={nodes} />
          ))}
      </div>
    )
  },
  (before, { blocks }) =>
    before.blocks.length === blocks.length &&
    blocks.every((nodes, index) => nodes === before.blocks[index]),
)

interface PartProps {
  blocks: RootContent[][]
  isDrawnAtOnce: boolean
  /** Whether another view of the same text is to follow. */
  isGrowing: boolean
}

const linesOf = (text: string) =>
  text.split('\n').reduce((sum, line) => sum + Math.ceil(line.length / LINE_CHARS), 0)

const estimate = (blocks: RootContent[][]) =>
  blocks.flat().reduce((sum, { position, ...node }) => {
    if (!position) return 'value' in node ? sum + linesOf(node.value) * LINE_PX : sum
    const { start, end } = position
    const chars = (end.offset ?? 0) - (start.offset ?? 0)
    const lines = Math.max(end.line - start.line + 1, Math.ceil(chars / LINE_CHARS))
    return sum + lines * LINE_PX + GAP_PX
  }, 0)
