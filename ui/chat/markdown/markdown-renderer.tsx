import './markdown.css'
import type { RootContent } from 'mdast'
import { memo, useMemo, useState } from 'react'
import { useContextMenu } from '../../controls/context-menu'
import { ErrorBoundary } from '../../controls/error-boundary'
import { boundAccents } from '../../model/messages/bounded-accents'
import { settingOf } from '../../store/settings/setting'
import { sharedSelector } from '../../store/shared-selector'
import { type MarkdownDocument, parseDocument } from './document'
import { MarkdownBlock } from './draw-blocks'
import { MarkdownMenu } from './elements'

const useSingleDollarMath = sharedSelector((state) => settingOf(state, 'singleDollarMath'))

export function MarkdownRenderer({ content: text }: { content: string }) {
  const content = useMemo(() => boundAccents(text), [text])
  const { show, ContextMenuComponent } = useContextMenu()
  return (
    <div className="markdown">
      <ErrorBoundary fallback={<pre className="markdown-plain">{content}</pre>}>
        <MarkdownMenu value={show}>
          <MarkdownText content={content} />
        </MarkdownMenu>
      </ErrorBoundary>
      {ContextMenuComponent}
    </div>
  )
}

/** So many blocks stand together, for a long text that grows to be looked through part by part. */
const BLOCKS_A_PART = 16

function MarkdownText({ content }: { content: string }) {
  const singleDollarMath = useSingleDollarMath()
  const [read] = useState(createReader)
  const { blocks } = read(content, singleDollarMath)
  return Array.from({ length: Math.ceil(blocks.length / BLOCKS_A_PART) }, (_, index) => (
    <MarkdownPart
      // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever added at the end
      key={index}
      blocks={blocks.slice(index * BLOCKS_A_PART, (index + 1) * BLOCKS_A_PART)}
    />
  ))
}

const MarkdownPart = memo(
  function MarkdownPart({ blocks }: { blocks: RootContent[][] }) {
    return (
      <div className="markdown-part">
        {blocks.map((nodes, index) => (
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

/** What streamed comes back at once as a message, in a view of its own. */
let lastParsed: MarkdownDocument | undefined

/** Remembers the last text, which the next one most often continues. */
function createReader() {
  let last: MarkdownDocument | undefined
  return (content: string, singleDollarMath: boolean) => {
    if (last?.content !== content || last.singleDollarMath !== singleDollarMath) {
      last = parseDocument(content, singleDollarMath, last ?? lastParsed)
      lastParsed = last
    }
    return last
  }
}
