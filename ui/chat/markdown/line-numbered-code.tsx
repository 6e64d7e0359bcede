import './line-numbered-code.css'
import { memo, useMemo } from 'react'
import { EMPTY_LINE, getSelectedText } from '../../controls/selected-text'
import { useTranslation } from '../../i18n'
import { inParts } from '../rows/in-parts'
import { useFilling } from '../rows/row-filler'
import { later } from './later'

export const colouring = later(() => import('./highlight-code'))

/** Longer code is coloured part by part, each as it is drawn. */
const MAX_COLOURED_AT_ONCE = 100_000
const PART_LINES = 100

export const LineNumberedCode = memo(function LineNumberedCode({
  content,
  lang,
  onFirstLineClick,
}: {
  content: string
  lang: string
  onFirstLineClick?: () => void
}) {
  const colours = colouring.use()
  const highlight = useMemo(() => colours?.createGrowingHighlighter(), [colours])
  const isLong = content.length > MAX_COLOURED_AT_ONCE
  const html = useMemo(
    () => (isLong ? undefined : highlight?.(content, lang)),
    [highlight, content, lang, isLong],
  )
  const lines = (html ?? content).split('\n')
  return (
    <div className="code-lines">
      {inParts(lines, PART_LINES).map((part, index, { length }) => (
        <CodePart
          // biome-ignore lint/suspicious/noArrayIndexKey: lines are only ever added at the end
          key={index}
          start={index * PART_LINES}
          text={part.join('\n')}
          isHtml={html !== undefined}
          lang={isLong ? lang : undefined}
          gutterWidth={`${String(lines.length).length}ch`}
          // The last one too: it may still be growing.
          isDrawnAtOnce={index === 0 || index === length - 1}
          collapse={index === 0 ? onFirstLineClick : undefined}
        />
      ))}
    </div>
  )
})

/** Compared by its text, so that code that grows draws its last lines only. */
const CodePart = memo(function CodePart({
  start,
  text,
  isHtml,
  lang,
  gutterWidth,
  isDrawnAtOnce,
  collapse,
}: {
  start: number
  text: string
  isHtml: boolean
  /** Given for text that is still to be coloured. */
  lang: string | undefined
  gutterWidth: string
  isDrawnAtOnce: boolean
  collapse: (() => void) | undefined
}) {
  const { t } = useTranslation()
  const [part, isFilled] = useFilling(isDrawnAtOnce)
  const colours = colouring.use()
  const html = useMemo(
    () => (isHtml ? text : isFilled && lang ? colours?.highlightCodeToHtml(text, lang) : undefined),
    [isHtml, text, isFilled, lang, colours],
  )
  const lines = (html ?? text).split('\n')
  return (
    <div ref={part} style={isFilled ? undefined : { height: `${lines.length}lh` }}>
      {isFilled &&
        lines.map((line, index) => (
          <CodeLine
            // biome-ignore lint/suspicious/noArrayIndexKey: lines have no other identity
            key={index}
            number={start + index + 1}
            line={line}
            gutterWidth={gutterWidth}
            isHtml={html !== undefined}
            {...(index === 0 && { collapse, title: t('common.collapse') })}
          />
        ))}
    </div>
  )
})

/** No component of its own: a file has tens of thousands of lines. */
export const codeText = (line: string, isHtml: boolean, className?: string) =>
  isHtml && line ? (
    // biome-ignore lint/security/noDangerouslySetInnerHtml: the highlighter escapes the code
    <span className={className} dangerouslySetInnerHTML={{ __html: line }} />
  ) : (
    <span className={className}>{line || EMPTY_LINE}</span>
  )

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
      <span className="code-line-number" data-aside={number} style={{ minWidth: gutterWidth }} />
      {codeText(line, isHtml, 'code-line-text')}
    </div>
  )
})
