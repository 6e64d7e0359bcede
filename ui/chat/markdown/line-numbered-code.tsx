import './line-numbered-code.css'
import { memo, useMemo, useState } from 'react'
import { getSelectedText } from '../../controls/text-menus'
import { useTranslation } from '../../i18n'
import { createGrowingHighlighter } from './highlight-code'

export const LineNumberedCode = memo(function LineNumberedCode({
  content,
  lang,
  onFirstLineClick,
}: {
  content: string
  lang: string
  onFirstLineClick?: () => void
}) {
  const { t } = useTranslation()
  const [highlight] = useState(createGrowingHighlighter)
  const html = useMemo(() => highlight(content, lang), [highlight, content, lang])
  const lines = (html ?? content).split('\n')
  const gutterWidth = `${String(lines.length).length}ch`
  return (
    <div className="code-lines">
      {lines.map((line, index) => {
        const number = index + 1
        return (
          <CodeLine
            key={number}
            number={number}
            line={line}
            gutterWidth={gutterWidth}
            isHtml={html !== undefined}
            {...(index === 0 && { collapse: onFirstLineClick, title: t('common.collapse') })}
          />
        )
      })}
    </div>
  )
})

/** Compared by its text, so that code that grows draws its new lines only. */
const CodeLine = memo(function CodeLine({
  number,
  line,
  gutterWidth,
  isHtml,
  collapse,
  title,
}: {
  number: number
  line: string
  gutterWidth: string
  isHtml: boolean
  collapse?: (() => void) | undefined
  title?: string
}) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the heading above the code does it by key
    // biome-ignore lint/a11y/noStaticElementInteractions: as above
    <div
      className={collapse ? 'code-line code-line-collapse' : 'code-line'}
      title={collapse && title}
      onClick={({ target }) => {
        // The end of a drag over the code selects; a click on the number leaves a selection alone.
        const isOnNumber = (target as Element).className === 'code-line-number'
        if (isOnNumber || !getSelectedText()) collapse?.()
      }}
    >
      <span className="code-line-number" style={{ minWidth: gutterWidth }}>
        {number}
      </span>
      {isHtml && line ? (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes the code
        <span className="code-line-text" dangerouslySetInnerHTML={{ __html: line }} />
      ) : (
        <span className="code-line-text">{line || ' '}</span>
      )}
    </div>
  )
})
