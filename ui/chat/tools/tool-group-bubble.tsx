import './tools.css'
import { Bot, ChevronDown, ChevronRight } from 'lucide-react'
import { memo, useMemo, useState } from 'react'
import { CopyButton } from '../../controls/copy-button'
import { MessageBubble } from '../bubbles/message-bubble'
import { ModelHeader } from '../bubbles/model-header'
import { StoppedNotice } from '../bubbles/system-message'
import { WithAvatar } from '../bubbles/with-avatar'
import { joinClass } from '../model/hanging-results'
import { sharedModel } from '../model/model-heads'
import type { PreparedMessage } from '../model/prepare-messages'
import { groupCopyText } from './copy-text'

interface ToolGroupBubbleProps {
  title: string
  messages: PreparedMessage[]
  /** The turn shows the model already. */
  hideModelHeader?: boolean
}

/** A run of tool activity under one line that says what was done. */
export const ToolGroupBubble = memo(ToolGroupBubbleImpl)

function ToolGroupBubbleImpl({ title, messages, hideModelHeader }: ToolGroupBubbleProps) {
  const [isExpanded, setIsExpanded] = useState(false)
  const shared = useMemo(() => sharedModel(messages), [messages])
  const Chevron = isExpanded ? ChevronDown : ChevronRight
  return (
    <div className="chat-bubble chat-group">
      <WithAvatar avatar={!hideModelHeader && <Bot />}>
        {shared && !hideModelHeader && (
          <ModelHeader {...shared} timestamp={messages.at(-1)?.timestamp} />
        )}
        <div
          className="chat-tool"
          data-scroll-anchor={isExpanded ? undefined : messages.map(({ id }) => id).join(' ')}
        >
          <CopyButton text={() => groupCopyText(messages)} className="chat-tool-copy" />
          <button
            type="button"
            className="quiet chat-tool-head mono"
            aria-expanded={isExpanded}
            onClick={() => setIsExpanded(!isExpanded)}
          >
            <span className="truncate">{title}</span>
            <Chevron className="chat-tool-chevron" />
          </button>
        </div>
        {!isExpanded && messages.some(({ stopped }) => stopped) && <StoppedNotice />}
      </WithAvatar>
      {isExpanded && (
        <div className="chat-group-members">
          {messages.map((message, index) => (
            <div
              key={message.id}
              className={joinClass(messages[index - 1], message, messages[index + 1]).trim()}
            >
              <MessageBubble message={message} hideModelHeader={shared !== undefined} />
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
