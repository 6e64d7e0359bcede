import { memo, useMemo } from 'react'
import type { EditBlock } from '../../../shared/agent/edits'
import { MoreItems } from '../../controls/more-items'
import { codeText, colouring } from '../markdown/line-numbered-code'
import { inParts } from '../rows/in-parts'
import { useFilling } from '../rows/row-filler'

/** To colour more would hold the page up for a noticeable time. */
const MAX_COLOURED_CHARS = 100_000
const PART_LINES = 250
/** Of one call; an agent that changes more writes the file anew. */
const MAX_BLOCKS = 500

/** The whole old text of each replacement as removed, the whole new text as added. */
export const EditDiff = memo(function EditDiff({
  blocks,
  lang,
}: {
  blocks: EditBlock[]
  lang: string
}) {
  return (
    <div className="chat-diff">
      {blocks.slice(0, MAX_BLOCKS).map(({ oldText, newText }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a call never change places
        <div key={index} className="chat-diff-block">
          <DiffLines text={oldText} lang={lang} kind="remove" />
          <DiffLines text={newText} lang={lang} kind="add" />
        </div>
      ))}
      <MoreItems count={blocks.length - MAX_BLOCKS} />
    </div>
  )
})

type Kind = 'add' | 'remove'

function DiffLines({ text, lang, kind }: { text: string; lang: string; kind: Kind }) {
  const colours = colouring.use()
  const { parts, isHtml } = useMemo(() => {
    const isShort = text.length <= MAX_COLOURED_CHARS
    const html = isShort ? colours?.highlightCodeToHtml(text, lang) : undefined
    const lines = (html ?? text).split('\n')
    return { parts: inParts(lines, PART_LINES), isHtml: html !== undefined }
  }, [text, lang, colours])
  if (text === '') return null
  return parts.map((lines, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other identity
    <DiffPart key={index} lines={lines} isHtml={isHtml} kind={kind} isDrawnAtOnce={index === 0} />
  ))
}

/** All but the first part of a long change is drawn when the page is idle or the reader near. */
const DiffPart = memo(function DiffPart({
  lines,
  isHtml,
  kind,
  isDrawnAtOnce,
}: {
  lines: string[]
  isHtml: boolean
  kind: Kind
  isDrawnAtOnce: boolean
}) {
  const [part, isFilled] = useFilling(isDrawnAtOnce)

  const height = `${lines.length}lh`
  return (
    <div
      ref={part}
      className={isDrawnAtOnce ? undefined : 'chat-diff-part'}
      style={isFilled ? { containIntrinsicHeight: height } : { height }}
    >
      {isFilled &&
        lines.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other identity
          <div key={index} className={`chat-diff-line chat-diff-${kind}`}>
            <span className="chat-diff-sign" data-aside={kind === 'add' ? '+ ' : '- '} />
            {codeText(line, isHtml)}
          </div>
        ))}
    </div>
  )
})
