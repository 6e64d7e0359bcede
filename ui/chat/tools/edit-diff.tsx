import { memo, useMemo } from 'react'
import { highlightCodeToHtml } from '../markdown/highlight-code'
import type { EditBlock } from '../model/edit-blocks'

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
      {blocks.map(({ oldText, newText }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a call never change places
        <div key={index} className="chat-diff-block">
          <DiffLines text={oldText} lang={lang} kind="remove" />
          <DiffLines text={newText} lang={lang} kind="add" />
        </div>
      ))}
    </div>
  )
})

function DiffLines({ text, lang, kind }: { text: string; lang: string; kind: 'add' | 'remove' }) {
  const html = useMemo(() => highlightCodeToHtml(text, lang), [text, lang])
  if (text === '') return null
  return (html ?? text).split('\n').map((line, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other identity
    <div key={index} className={`chat-diff-line chat-diff-${kind}`}>
      <span className="chat-diff-sign">{kind === 'add' ? '+ ' : '- '}</span>
      {html && line ? (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes the code
        <span dangerouslySetInnerHTML={{ __html: line }} />
      ) : (
        <span>{line || ' '}</span>
      )}
    </div>
  ))
}
