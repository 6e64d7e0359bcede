/*
 * Draws a parsed JSON value as labelled fields, cards and badges that fold. ResultValue picks the
 * form by the kind of value, and nested fields and items come back to it through a Collapsible
 * with a depth one higher. That growing depth ends the recursion. Since a Collapsible mounts
 * nothing before it is first opened, a large result is built branch by branch as the reader goes
 * down.
 */
import { ChevronRight } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { isRecord } from '../../../../shared/values'
import { MAX_SHOWN_ENTRIES } from '../../../../shared/workflows/run-rules'
import { MarkdownRenderer } from '../../../chat/markdown/markdown-renderer'
import { MoreItems } from '../../../controls/more-items'
import { useTranslation } from '../../../i18n'
import {
  isLongResultText,
  type ResultRecord,
  resultItemFields,
  resultItemTitle,
  resultLabel,
  resultShape,
} from './result-text'

/**
 * Depths 0 to 5 are drawn; a value at depth 6 is replaced by a note.
 */
const MAX_DEPTH = 6
/**
 * Of 45 items 40 are drawn and MoreItems gets 5. For shorter lists its count is zero or negative,
 * which it has to accept.
 */
const MAX_ITEMS = 40

/**
 * Lists count as nested too. Null needs its own test, as its typeof is also 'object'.
 */
const isNested = (value: unknown) => typeof value === 'object' && value !== null

const Note = ({ children }: { children: string }) => <i className="muted small">{children}</i>

export function ResultValue({ value, depth = 0 }: { value: unknown; depth?: number }) {
  const { t } = useTranslation()
  if (depth >= MAX_DEPTH) return <Note>{t('workflows.result.nestedHidden')}</Note>
  // Comes before the list test, so lists reach their branch below only because isRecord turns them
  // down.
  if (isRecord(value)) {
    const fields = Object.entries(value)
    if (fields.length === 0) return <Note>{t('workflows.result.noDetails')}</Note>
    return <ResultFields fields={fields} depth={depth} />
  }
  if (!Array.isArray(value)) return <ResultScalar value={value} />
  if (value.length === 0) return <Note>{t('workflows.result.noItems')}</Note>

  // One item that is no record puts the whole list in the mixed form. An empty list, for which
  // every() would be true, has already returned.
  const isOfRecords = value.every(isRecord)
  const drawItem = (item: unknown, index: number) => {
    if (isOfRecords) {
      return <ResultCard key={index} item={item as ResultRecord} index={index} depth={depth} />
    }
    if (!isNested(item)) return <ResultScalar key={index} value={item} />
    return (
      <Collapsible key={index} title={t('workflows.result.itemTitle', { index: index + 1 })}>
        <ResultValue value={item} depth={depth + 1} />
      </Collapsible>
    )
  }
  return (
    <div className="result-items">
      {value.slice(0, MAX_ITEMS).map(drawItem)}
      <MoreItems count={value.length - MAX_ITEMS} />
    </div>
  )
}

/**
 * Passes its depth on unchanged, because ResultField adds the one for nested values: a card uses
 * up no level of its own. The first card of a list at depth 0 starts open. With at most 40 cards,
 * two digits are enough for the position, from "01" to "40".
 */
function ResultCard({ item, index, depth }: { item: ResultRecord; index: number; depth: number }) {
  const { t } = useTranslation()
  const fields = resultItemFields(item)
  const count = fields.length
  return (
    <Collapsible
      position={String(index + 1).padStart(2, '0')}
      title={resultItemTitle(item, index, t)}
      aside={count ? t('workflows.result.detailCount', { count }) : t('workflows.result.noDetails')}
      startsOpen={depth === 0 && index === 0}
    >
      {count ? (
        <ResultFields fields={fields} depth={depth} />
      ) : (
        <Note>{t('workflows.result.noAdditionalDetails')}</Note>
      )}
    </Collapsible>
  )
}

const ResultFields = ({ fields, depth }: { fields: [string, unknown][]; depth: number }) => (
  <div className="result-fields">
    {fields.slice(0, MAX_SHOWN_ENTRIES).map(([key, value]) => (
      <ResultField key={key} label={resultLabel(key)} value={value} depth={depth} />
    ))}
    <MoreItems count={fields.length - MAX_SHOWN_ENTRIES} />
  </div>
)

/**
 * A nested value is folded away behind its label and shape; a plain one stands beside its label in
 * full.
 */
function ResultField({ label, value, depth }: { label: string; value: unknown; depth: number }) {
  const { t } = useTranslation()
  if (isNested(value)) {
    return (
      <Collapsible title={label} aside={resultShape(value, t)}>
        <ResultValue value={value} depth={depth + 1} />
      </Collapsible>
    )
  }
  return (
    <div className="result-field">
      <span className="workflow-caption">{label}</span>
      <ResultScalar value={value} />
    </div>
  )
}

function ResultScalar({ value }: { value: unknown }) {
  const { t } = useTranslation()
  if (typeof value === 'string' && isLongResultText(value)) {
    return <MarkdownRenderer content={value} />
  }
  if (value === null) return <Note>{t('workflows.result.none')}</Note>
  if (value === true) return <span className="badge success">{t('workflows.result.yes')}</span>
  if (value === false) return <span className="badge">{t('workflows.result.no')}</span>
  // Null and the booleans are handled above, so this is left with numbers and short strings. Zero
  // becomes "0" and is shown; an empty string gets a text of its own, or the badge would be blank.
  const text = String(value) || t('workflows.result.emptyValue')
  return <span className="badge result-chip">{text}</span>
}

/** What it holds is built when it is first opened, and then keeps its own open parts. */
function Collapsible({
  position,
  title,
  aside,
  startsOpen = false,
  children,
}: {
  position?: string
  title: string
  aside?: string
  startsOpen?: boolean
  children: ReactNode
}) {
  // A boolean could not tell "never opened" from "closed again": the first mounts no children, the
  // second hides them and so keeps their state. startsOpen counts at mount alone; a later change
  // of it does nothing.
  const [state, setState] = useState(startsOpen ? 'open' : 'unopened')
  const isOpen = state === 'open'
  return (
    <div className="result-block">
      <button
        type="button"
        className="quiet"
        aria-expanded={isOpen}
        onClick={() => setState(isOpen ? 'closed' : 'open')}
      >
        <ChevronRight className="disclosure" />
        {position && <span className="muted small mono">{position}</span>}
        <span className="truncate" title={title}>
          {title}
        </span>
        {aside && <span className="muted small">{aside}</span>}
      </button>
      {state !== 'unopened' && <div hidden={!isOpen}>{children}</div>}
    </div>
  )
}
