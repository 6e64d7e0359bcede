import { Copy, Download, FileText, GitBranch, ImageOff, Pencil, RotateCcw } from 'lucide-react'
import { memo, useMemo } from 'react'
import { splitAttachedFiles } from '../../../shared/prompts/attached-files'
import { textPieces } from '../../controls/text-pieces'
import { useTranslation } from '../../i18n'
import { boundAccents } from '../../model/messages/bounded-accents'
import type { ChatImageAttachment, ChatMessage } from '../../model/messages/types'
import { ActionButton } from './action-button'
import { EditBox } from './edit-box'

/** 500 whole lines each, and the rest. */
const PARTS = /(?:[^\n]*\n){500}|[\s\S]+/g
/** Of some, a single line is longer than the browser can wrap in time. */
const MAX_PART_LENGTH = 100_000
/** About as many characters as fit on a line. */
const LINE_LENGTH = 100

const partsOf = (text: string) =>
  (text.match(PARTS) ?? []).flatMap((part) =>
    part.length > MAX_PART_LENGTH ? textPieces(part) : part,
  )

const heightOf = (part: string) =>
  `auto ${Math.max(part.split('\n').length - 1, Math.ceil(part.length / LINE_LENGTH))}lh`

export function UserMessage({
  message,
  isEditing,
  editContent,
  onEditContentChange,
  onCopy,
  onEdit,
  onSaveEdit,
  onCancelEdit,
  onBranch,
  onRetry,
  onExport,
  readOnly,
}: {
  message: ChatMessage
  isEditing: boolean
  editContent: string
  onEditContentChange: (text: string) => void
  onCopy: () => void
  onEdit: () => void
  onSaveEdit: () => void
  onCancelEdit: () => void
  onBranch: () => void
  onRetry?: (messageId: string) => void
  onExport: () => void
  readOnly?: boolean
}) {
  const { t } = useTranslation()
  const { text, fileNames } = useMemo(() => splitAttachedFiles(message.content), [message.content])
  const images = message.attachments ?? []

  if (isEditing) {
    return (
      <EditBox
        text={editContent}
        onChange={onEditContentChange}
        onSave={onSaveEdit}
        onCancel={onCancelEdit}
      />
    )
  }
  return (
    <div className="chat-user">
      <div className="chat-user-bubble">
        {images.length + fileNames.length > 0 && (
          <div className="chat-attachments">
            {images.map((image, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a sent message's images never change
              <ImageThumbnail key={index} image={image} />
            ))}
            {fileNames.map((name, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a sent message's files never change
              <span key={index} className="badge chat-file-chip" title={name}>
                <FileText size={12} />
                <span className="truncate">{name}</span>
              </span>
            ))}
          </div>
        )}
        {text && <UserText text={boundAccents(text)} />}
      </div>
      <div className="chat-actions">
        <ActionButton icon={Copy} onClick={onCopy} title={t('common.copy')} />
        {!readOnly && (
          <>
            <ActionButton icon={Pencil} onClick={onEdit} title={t('chat.message.editAndResend')} />
            <ActionButton
              icon={GitBranch}
              onClick={onBranch}
              title={t('chat.message.branchFromHere')}
            />
          </>
        )}
        {onRetry && (
          <ActionButton
            icon={RotateCcw}
            onClick={() => onRetry(message.id)}
            title={t('common.retry')}
          />
        )}
        {!readOnly && (
          <ActionButton icon={Download} onClick={onExport} title={t('common.export')} />
        )}
      </div>
    </div>
  )
}

/** A pasted log may have megabytes: the browser lays out only the parts that are on the screen. */
const UserText = memo(function UserText({ text }: { text: string }) {
  const parts = useMemo(() => partsOf(text), [text])
  return (
    <div className="chat-user-text">
      {parts.length === 1
        ? text
        : parts.map((part, index) => (
            <div
              // biome-ignore lint/suspicious/noArrayIndexKey: a sent message's text never changes
              key={index}
              className="chat-user-part"
              style={{ containIntrinsicHeight: heightOf(part) }}
            >
              {part}
            </div>
          ))}
    </div>
  )
})

function ImageThumbnail({ image: { name, mimeType, data } }: { image: ChatImageAttachment }) {
  if (!data) {
    return (
      <span className="chat-thumbnail" role="img" aria-label={name} title={name}>
        <ImageOff size={16} />
      </span>
    )
  }
  return (
    <img
      className="chat-thumbnail picture"
      src={`data:${mimeType};base64,${data}`}
      alt={name}
      title={name}
    />
  )
}
