import { Bot, Check, Copy, Download } from 'lucide-react'
import { MoreItems } from '../../controls/more-items'
import { useTranslation } from '../../i18n'
import type { ChatMessage } from '../../model/messages/types'
import { MarkdownRenderer } from '../markdown/markdown-renderer'
import { ToolCallBadge } from '../tools/tool-call-badge'
import { toolCallIconFor } from '../tools/tool-icon'
import { ActionButton } from './action-button'
import { useShowThinking } from './bubble-settings'
import { ModelHeader } from './model-header'
import { ThinkingBlock } from './thinking-block'
import { WithAvatar } from './with-avatar'

/** As many as a live turn keeps. */
const MAX_CALLS = 1000

export function AssistantMessage({
  message,
  onCopy,
  copied,
  showThinking,
  onToggleThinking,
  onExport,
  hideModelHeader,
}: {
  message: ChatMessage
  onCopy: () => void
  copied: boolean
  showThinking: boolean
  onToggleThinking: () => void
  onExport: () => void
  hideModelHeader?: boolean
}) {
  const { t } = useTranslation()
  const isThinkingOn = useShowThinking()
  const { id, content, thinking, toolCalls = [], model, provider, timestamp } = message
  const hasText = content.trim() !== ''
  if (!isThinkingOn && !hasText && toolCalls.length === 0) return null

  const header = model && !hideModelHeader && (
    <ModelHeader provider={provider} model={model} timestamp={timestamp} />
  )
  const thoughts = thinking && isThinkingOn && (
    <ThinkingBlock
      messageId={id}
      thinking={thinking}
      isExpanded={showThinking}
      onToggle={onToggleThinking}
    />
  )

  if (!hasText && toolCalls.length > 0) {
    return (
      <div className="chat-calls">
        {(header || thoughts) && (
          <WithAvatar avatar={header && <Bot />}>
            {header}
            {thoughts}
          </WithAvatar>
        )}
        {toolCalls.slice(0, MAX_CALLS).map((call) => {
          const Icon = toolCallIconFor(call.name)
          return (
            <WithAvatar key={call.id} avatar={<Icon />} className="chat-call">
              <ToolCallBadge toolCall={call} />
            </WithAvatar>
          )
        })}
        <MoreItems count={toolCalls.length - MAX_CALLS} />
      </div>
    )
  }
  return (
    <WithAvatar
      avatar={!hideModelHeader && <Bot />}
      className={hideModelHeader && !hasText ? 'chat-thinking-only' : ''}
    >
      {header}
      {thoughts}
      {hasText && (
        <>
          <div className="chat-prose" data-scroll-anchor={id}>
            <MarkdownRenderer content={content} />
          </div>
          <div className="chat-actions">
            <ActionButton
              icon={copied ? Check : Copy}
              onClick={onCopy}
              title={t(copied ? 'common.copied' : 'common.copy')}
              label={t(copied ? 'common.copied' : 'common.copy')}
            />
            <ActionButton icon={Download} onClick={onExport} title={t('common.export')} />
          </div>
        </>
      )}
      {toolCalls.slice(0, MAX_CALLS).map((call) => (
        <ToolCallBadge key={call.id} toolCall={call} />
      ))}
      <MoreItems count={toolCalls.length - MAX_CALLS} />
    </WithAvatar>
  )
}
