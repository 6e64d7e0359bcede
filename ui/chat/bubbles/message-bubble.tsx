import './bubbles.css'
import { memo, useState } from 'react'
import { useContextMenu } from '../../controls/context-menu'
import { buildMessageContextMenu } from '../../controls/text-menus'
import { useCopy } from '../../controls/use-copy'
import { useAppStore } from '../../store'
import type { PreparedMessage } from '../model/prepare-messages'
import { ToolResultMessage } from '../tools/tool-result-message'
import { AssistantMessage } from './assistant-message'
import { useAllThinkingExpanded } from './bubble-settings'
import { exportMessage } from './export-message'
import { PointedBubble } from './pointed-bubble'
import { StoppedNotice, SystemMessage } from './system-message'
import { usePromptEdit } from './use-prompt-edit'
import { UserMessage } from './user-message'

const COPY_FEEDBACK_MS = 2000

interface MessageBubbleProps {
  message: PreparedMessage
  onRetry?: (messageId: string) => void
  /** The group around it, or the turn, shows the model already. */
  hideModelHeader?: boolean
  /** A transcript: nothing that would change the conversation. */
  readOnly?: boolean
}

/** One committed entry of a conversation. */
export const MessageBubble = memo(MessageBubbleImpl)

function MessageBubbleImpl({ message, onRetry, hideModelHeader, readOnly }: MessageBubbleProps) {
  const { isCopied, copy } = useCopy(COPY_FEEDBACK_MS)
  const edit = usePromptEdit(message)
  const { isExpanded, toggle } = useThinkingExpansion(message.initiallyShowThinking)
  const { show, ContextMenuComponent } = useContextMenu()

  const handleCopy = () => void copy(message.content)

  switch (message.role) {
    case 'system':
      return <SystemMessage message={message} />
    case 'user':
    case 'assistant':
    case 'toolResult':
      return (
        <PointedBubble
          className={`chat-bubble chat-bubble-${message.role}`}
          data-scroll-anchor={hasProse(message) ? undefined : message.id}
          onContextMenu={(event) =>
            show(
              event,
              buildMessageContextMenu(message.content, useAppStore.getState().startNoteFromText),
            )
          }
        >
          {message.role === 'user' && (
            <UserMessage
              message={message}
              isEditing={edit.text !== null}
              editContent={edit.text ?? ''}
              onEditContentChange={edit.type}
              onCopy={handleCopy}
              onEdit={edit.begin}
              onSaveEdit={edit.send}
              onCancelEdit={edit.cancel}
              onBranch={() => {
                const { branchFrom, requestComposerFocus } = useAppStore.getState()
                void branchFrom(message.id)
                requestComposerFocus()
              }}
              onRetry={onRetry}
              onExport={() => exportMessage(message)}
              readOnly={readOnly}
            />
          )}
          {message.role === 'assistant' && (
            <AssistantMessage
              message={message}
              onCopy={handleCopy}
              copied={isCopied}
              showThinking={isExpanded}
              onToggleThinking={toggle}
              onExport={() => exportMessage(message)}
              hideModelHeader={hideModelHeader}
            />
          )}
          {message.role === 'assistant' && message.stopped && (
            <StoppedNotice className="chat-text-column" />
          )}
          {message.role === 'toolResult' && <ToolResultMessage message={message} />}
          {ContextMenuComponent}
        </PointedBubble>
      )
  }
}

/** The text of an answer holds the reader's place by itself. */
const hasProse = ({ role, content }: PreparedMessage) =>
  role === 'assistant' && content.trim() !== ''

/** Opened and closed one by one, until the next command for all of them. */
function useThinkingExpansion(initially: boolean | undefined) {
  const command = useAllThinkingExpanded()
  const [applied, setApplied] = useState(command)
  const [isExpanded, setIsExpanded] = useState(command ?? initially ?? false)
  if (command !== applied) {
    setApplied(command)
    if (command !== null) setIsExpanded(command)
  }
  return { isExpanded, toggle: () => setIsExpanded(!isExpanded) }
}
