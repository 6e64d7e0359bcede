/*
 * Shows the text a run or step ended with, under a heading with a subtitle and a copy button. The
 * text is parsed first, and undefined marks it as no JSON, which sends it unchanged to the
 * Markdown renderer. A JSON object becomes one section per key, and other JSON a single section.
 * Sections further down show their headings at once and get their values later.
 */
import './result.css'
import { FileText } from 'lucide-react'
import { memo } from 'react'
import { isRecord } from '../../../../shared/values'
import { MAX_SHOWN_ENTRIES } from '../../../../shared/workflows/run-rules'
import { MarkdownRenderer } from '../../../chat/markdown/markdown-renderer'
import { useFilling } from '../../../chat/rows/row-filler'
import { MoreItems } from '../../../controls/more-items'
import { useTranslation } from '../../../i18n'
import { WorkflowCopyButton } from '../parts'
import { resultLabel, resultShape } from './result-text'
import { ResultValue } from './result-value'

/** More than a screen holds; the others are filled when the page is idle or the reader near. */
const SECTIONS_AT_ONCE = 20

/** Undefined for a text that is no JSON, also when it was cut for its length. */
function parseResult(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // No JSON text parses to undefined, so this can't be mistaken for a result such as null or
    // false.
    return undefined
  }
}

/** What a run or a step ended with: JSON as a report with sections, anything else as Markdown. */
export const WorkflowResult = memo(function WorkflowResult({ text }: { text: string }) {
  const { t } = useTranslation()
  const value = parseResult(text)
  // A list or a plain value is wrapped as one section under the translated output label. The
  // wrapper made for Markdown text is not drawn.
  const sections = Object.entries(
    isRecord(value) ? value : { [t('workflows.result.outputLabel')]: value },
  )
  // '{"a":1,"b":2}' is announced as 2 sections, '[1,2,3]' as 3 items. Sections beyond the display
  // limit are counted too.
  const subtitle =
    value === undefined
      ? t('workflows.result.markdownReport')
      : isRecord(value)
        ? t('workflows.result.sectionCount', { count: sections.length })
        : resultShape(value, t)
  return (
    <div className="workflow-result">
      <div className="workflow-line">
        <FileText className="muted" />
        <div className="workflow-lines">
          <h2>{t('workflows.result.outputTitle')}</h2>
          <span className="muted small">{subtitle}</span>
        </div>
        <WorkflowCopyButton text={text} />
      </div>
      {value === undefined ? <MarkdownRenderer content={text} /> : <Sections sections={sections} />}
    </div>
  )
})

function Sections({ sections }: { sections: [string, unknown][] }) {
  const { t } = useTranslation()
  // Reached for "{}" alone, since any other kind of JSON value was wrapped into one section.
  if (sections.length === 0)
    return <p className="card muted">{t('workflows.result.emptyObject')}</p>
  return (
    <>
      {sections.slice(0, MAX_SHOWN_ENTRIES).map(([key, value], index) => (
        <ResultSection key={key} label={key} value={value} isAtOnce={index < SECTIONS_AT_ONCE} />
      ))}
      <MoreItems count={sections.length - MAX_SHOWN_ENTRIES} />
    </>
  )
}

function ResultSection({
  label,
  value,
  isAtOnce,
}: {
  label: string
  value: unknown
  isAtOnce: boolean
}) {
  const { t } = useTranslation()
  // The ref goes on the outer element, which exists before the value does, so there is something
  // to watch while the section is unfilled. The value starts at depth 0, so a list directly in a
  // section opens its first card.
  const [section, isFilled] = useFilling(isAtOnce)
  return (
    <div ref={section} className="result-section">
      <div className="workflow-line">
        <h3 className="truncate">{resultLabel(label)}</h3>
        <span className="muted small">{resultShape(value, t)}</span>
      </div>
      {isFilled && <ResultValue value={value} />}
    </div>
  )
}
