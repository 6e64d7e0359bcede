import './tools.css'
import { ChevronDown, ChevronRight } from 'lucide-react'
import { useMemo, useState } from 'react'
import { getCodeEditorLanguageName } from '../../controls/code-language'
import { CopyButton } from '../../controls/copy-button'
import { useTranslation } from '../../i18n'
import type { ChatToolCall } from '../../model/messages/types'
import { editStats, parseEdits } from '../model/edit-blocks'
import { toolCallAim, toolCallFile, toolCallLabel, toolKind } from '../model/tool-vocabulary'
import { formatCallDuration, toolCallStatus } from './call-status'
import { CallStatusWord } from './call-status-word'
import { toolCallCopyText } from './copy-text'
import { EditDiff } from './edit-diff'

/** One tool call of an answer; an edit shows its changes at once. */
export function ToolCallBadge({ toolCall }: { toolCall: ChatToolCall }) {
  const { t } = useTranslation()
  const { name, arguments: args, result, durationMs, isExecuting } = toolCall
  const edits = useMemo(() => {
    const blocks = toolKind(name) === 'edit' ? parseEdits(args) : undefined
    return blocks && { blocks, lang: languageOf(name, args), ...editStats(blocks) }
  }, [name, args])
  const [isExpanded, setIsExpanded] = useState(edits !== undefined)
  const copyText = useMemo(() => toolCallCopyText({ arguments: args }), [args])
  const status = toolCallStatus(toolCall)
  const isUndone = status === 'running' || status === 'error'
  const label = useMemo(
    () => (isUndone ? toolCallAim : toolCallLabel)(name, args, t),
    [isUndone, name, args, t],
  )
  const Chevron = isExpanded ? ChevronDown : ChevronRight

  return (
    <div className="chat-tool">
      <CopyButton text={copyText} className="chat-tool-copy" />
      <button
        type="button"
        className="quiet chat-tool-head"
        aria-expanded={isExpanded}
        onClick={() => setIsExpanded(!isExpanded)}
      >
        <span className="truncate">{label}</span>
        {edits && (
          <span className="chat-tool-stats">
            <span className="chat-call-done">+{edits.added}</span>{' '}
            <span className="chat-call-error">-{edits.removed}</span>
          </span>
        )}
        {durationMs !== undefined && !isExecuting && (
          <span className="chat-tool-duration">{formatCallDuration(durationMs)}</span>
        )}
        <CallStatusWord status={status} />
        <Chevron className="chat-tool-chevron" />
      </button>
      {isExpanded && (
        <>
          {edits ? (
            <EditDiff blocks={edits.blocks} lang={edits.lang} />
          ) : (
            <pre className="chat-tool-text">{copyText}</pre>
          )}
          {result && <pre className="chat-tool-text">{result}</pre>}
        </>
      )}
    </div>
  )
}

function languageOf(toolName: string, argumentsText: string): string {
  const file = toolCallFile(toolName, argumentsText)
  return file ? getCodeEditorLanguageName(file) : 'plain text'
}
