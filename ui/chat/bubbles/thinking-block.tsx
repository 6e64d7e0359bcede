import { Brain, ChevronDown, ChevronRight } from 'lucide-react'
import { CopyButton } from '../../controls/copy-button'
import { useTranslation } from '../../i18n'
import { MarkdownRenderer } from '../markdown/markdown-renderer'
import { thinkingAnchor } from '../scroll/scroll-anchor'

export function ThinkingBlock({
  messageId,
  thinking,
  isExpanded,
  onToggle,
}: {
  messageId: string
  thinking: string
  isExpanded: boolean
  onToggle: () => void
}) {
  const { t } = useTranslation()
  const Chevron = isExpanded ? ChevronDown : ChevronRight
  return (
    <div className="chat-thinking" data-scroll-anchor={thinkingAnchor(messageId)}>
      <div className="chat-thinking-head">
        <button type="button" className="quiet" onClick={onToggle} aria-expanded={isExpanded}>
          <Brain />
          <Chevron />
          {t('common.thinking')}
        </button>
        <CopyButton text={thinking} />
      </div>
      {isExpanded && (
        <div className="chat-thinking-text">
          <MarkdownRenderer content={thinking} />
        </div>
      )}
    </div>
  )
}
