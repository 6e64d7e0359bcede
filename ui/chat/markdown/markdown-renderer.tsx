import './markdown.css'
import { useMemo, useState } from 'react'
import { useContextMenu } from '../../controls/context-menu'
import { ErrorBoundary } from '../../controls/error-boundary'
import { boundAccents } from '../../model/messages/bounded-accents'
import { settingOf } from '../../store/settings/setting'
import { sharedSelector } from '../../store/shared-selector'
import { inParts } from '../rows/in-parts'
import { type MarkdownDocument, parseDocument } from './document'
import { MarkdownMenu } from './elements'
import { MarkdownPart } from './markdown-part'

const useSingleDollarMath = sharedSelector((state) => settingOf(state, 'singleDollarMath'))

export function MarkdownRenderer({
  content: text,
  isGrowing = false,
}: {
  content: string
  isGrowing?: boolean
}) {
  const content = useMemo(() => boundAccents(text), [text])
  const { show, ContextMenuComponent } = useContextMenu()
  return (
    <div className="markdown">
      <ErrorBoundary fallback={<pre className="markdown-plain">{content}</pre>}>
        <MarkdownMenu value={show}>
          <MarkdownText content={content} isGrowing={isGrowing} />
        </MarkdownMenu>
      </ErrorBoundary>
      {ContextMenuComponent}
    </div>
  )
}

/** So many blocks stand together, for a long text that grows to be looked through part by part. */
const BLOCKS_A_PART = 16
/** At either end of a text; more than a screen holds. */
const PARTS_AT_ONCE = 4

function MarkdownText({ content, isGrowing }: { content: string; isGrowing: boolean }) {
  const singleDollarMath = useSingleDollarMath()
  const [read] = useState(createReader)
  const { blocks } = read(content, singleDollarMath)
  return inParts(blocks, BLOCKS_A_PART).map((part, index, { length }) => (
    <MarkdownPart
      // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever added at the end
      key={index}
      blocks={part}
      isDrawnAtOnce={index < PARTS_AT_ONCE || index >= length - PARTS_AT_ONCE}
      isGrowing={isGrowing}
    />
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
