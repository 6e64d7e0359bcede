import 'katex/dist/katex.min.css'
import './markdown.css'
import { useState } from 'react'
import { useContextMenu } from '../../controls/context-menu'
import { settingOf } from '../../store/settings/setting'
import { sharedSelector } from '../../store/shared-selector'
import { ErrorBoundary } from '../error-boundary'
import { type MarkdownDocument, parseDocument } from './document'
import { MarkdownBlock } from './draw-blocks'
import { MarkdownMenu } from './elements'

const useSingleDollarMath = sharedSelector((state) => settingOf(state, 'singleDollarMath'))

export function MarkdownRenderer({ content }: { content: string }) {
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

function MarkdownText({ content }: { content: string }) {
  const singleDollarMath = useSingleDollarMath()
  const [read] = useState(createReader)
  return read(content, singleDollarMath).blocks.map((nodes, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever added at the end
    <MarkdownBlock key={index} nodes={nodes} />
  ))
}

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
