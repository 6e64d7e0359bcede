import './tools.css'
import { ChevronDown, ChevronRight, ChevronUp } from 'lucide-react'
import { useState } from 'react'
import { getCodeEditorLanguageName } from '../../controls/code-language'
import { CopyButton } from '../../controls/copy-button'
import { IconButton } from '../../controls/icon-button'
import { useTranslation } from '../../i18n'
import type { PreparedMessage } from '../model/prepare-messages'
import { toolCallSource, toolKind } from '../model/tool-vocabulary'
import { CodeResultView } from './code-result-view'

const MAX_PLAIN_RESULT_CHARS = 2000
/** The browser needs seconds to break a line of megabytes. */
const MAX_LINE_CHARS = 20_000

/** The result of a tool call, in a row of its own; it starts with its first line alone. */
export function ToolResultMessage({ message }: { message: PreparedMessage }) {
  const { t } = useTranslation()
  const [isExpanded, setIsExpanded] = useState(false)
  const { content, toolName, toolFile, toolCallArguments } = message
  const breakAt = content.indexOf('\n')
  const firstLine = cut(breakAt < 0 ? content : content.slice(0, breakAt), MAX_LINE_CHARS, '…')
  const rest = breakAt < 0 ? '' : content.slice(breakAt + 1)
  const isExpandable = /\S/.test(rest)
  const lang =
    toolName && toolFile && toolKind(toolName) === 'read'
      ? getCodeEditorLanguageName(toolFile)
      : 'plain text'
  const isCode = lang !== 'plain text'
  const source = toolName && toolCallArguments && toolCallSource(toolName, toolCallArguments, t)
  const collapse = () => setIsExpanded(false)

  return (
    <div className="chat-result">
      {source && (
        <div className="chat-result-source truncate" title={source}>
          {source}
        </div>
      )}
      <div className="chat-tool">
        <CopyButton text={content} className="chat-tool-copy" />
        {!isExpandable && <div className="chat-tool-head">{firstLine}</div>}
        {isExpandable && isExpanded && isCode && (
          <IconButton
            className="chat-result-collapse"
            title={t('common.collapse')}
            onClick={collapse}
          >
            <ChevronUp />
          </IconButton>
        )}
        {isExpandable && !(isExpanded && isCode) && (
          <button
            type="button"
            className="quiet chat-tool-head"
            aria-expanded={isExpanded}
            onClick={() => setIsExpanded(!isExpanded)}
          >
            <span className="truncate">{firstLine}</span>
            {isExpanded ? (
              <ChevronDown className="chat-tool-chevron" />
            ) : (
              <ChevronRight className="chat-tool-chevron" />
            )}
          </button>
        )}
        {isExpanded &&
          (isCode ? (
            <CodeResultView content={content} lang={lang} onCollapse={collapse} />
          ) : (
            <pre className="chat-tool-text">{cut(rest, MAX_PLAIN_RESULT_CHARS, '\n…')}</pre>
          ))}
      </div>
    </div>
  )
}

const cut = (text: string, length: number, mark: string) =>
  text.length > length ? text.slice(0, length) + mark : text
