import { LineNumberedCode } from '../markdown/line-numbered-code'
import { splitReadTruncationNote } from '../model/truncation-note'

const MAX_CODE_RESULT_CHARS = 20_000

export function CodeResultView({
  content,
  lang,
  onCollapse,
}: {
  content: string
  lang: string
  onCollapse: () => void
}) {
  const { code, note } = splitReadTruncationNote(content.slice(0, MAX_CODE_RESULT_CHARS))
  return (
    <div className="chat-code-result">
      <LineNumberedCode content={code} lang={lang} onFirstLineClick={onCollapse} />
      {note && <p className="chat-code-note">{note}</p>}
      {content.length > MAX_CODE_RESULT_CHARS && <p className="chat-code-note">…</p>}
    </div>
  )
}
