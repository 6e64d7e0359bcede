/*
 * Draws one entry of a transcript: a line of facts, then its text, its diff, and a note on how
 * many characters were cut. The kind decides whether the text is read as Markdown or shown as
 * code.
 */
import { memo } from 'react'
import type { WorkflowHistoryEntry } from '../../../../shared/types/workflows'
import { MarkdownRenderer } from '../../../chat/markdown/markdown-renderer'
import { useTranslation } from '../../../i18n'
import { CodeText } from '../parts'

/**
 * Output of these kinds is shown literally, as Markdown would take characters such as * or # in it
 * for formatting.
 */
const CODE_KINDS = ['toolCall', 'toolResult', 'error']

/** Takes the entry's fields one by one, so that a refreshed transcript draws only what is new. */
export const HistoryEntry = memo(function HistoryEntry(entry: WorkflowHistoryEntry) {
  const { t, language } = useTranslation()
  const { role, kind, text, toolName, path, diff, isError, moreChars } = entry
  // A missing timestamp becomes an invalid date, and its NaN check below leaves the time out.
  // Without that check toISOString would throw.
  const time = new Date(entry.timestamp ?? '')
  return (
    <article className={`workflow-entry${isError ? ' error' : ''}`}>
      <div className="workflow-line muted small">
        <span className="workflow-caption truncate">
          {role} · {kind}
        </span>
        {toolName && <span className="truncate workflow-tone workflow-accent">{toolName}</span>}
        {path && (
          <span className="truncate mono" title={path}>
            {path}
          </span>
        )}
        {!Number.isNaN(time.getTime()) && (
          <time dateTime={time.toISOString()}>{time.toLocaleTimeString(language)}</time>
        )}
      </div>
      {text &&
        (CODE_KINDS.includes(kind) ? (
          <CodeText text={text} />
        ) : (
          <MarkdownRenderer content={text} />
        ))}
      {diff && <CodeText text={diff} />}
      {moreChars && (
        <p className="muted small">
          {t('workflows.transcript.moreCharacters', { count: moreChars })}
        </p>
      )}
    </article>
  )
})
