import './markdown.css'
import { useMemo } from 'react'
import { useContextMenu } from '../../controls/context-menu'
import { ErrorBoundary } from '../../controls/error-boundary'
import { boundAccents } from '../../model/messages/bounded-accents'
import { inParts } from '../rows/in-parts'
import { MarkdownMenu } from './elements'
import { MarkdownPart } from './markdown-part'
import { useDocument } from './use-document'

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
  const { blocks } = useDocument(content, isGrowing)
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
