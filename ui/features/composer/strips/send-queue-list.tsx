import type { QueuedPrompt } from '../../../store/prompts/queued'
import './send-queue-list.css'
import { ListOrdered, Paperclip, Pencil, SendHorizontal, X } from 'lucide-react'
import { IconButton } from '../../../controls/icon-button'
import { useTranslation } from '../../../i18n'

/** Prompts that wait for the running turn to end, the next one first. */
export function SendQueueList({
  prompts,
  held,
  onSendNow,
  onEdit,
  onRemove,
}: {
  prompts: QueuedPrompt[]
  held: boolean
  onSendNow: (prompt: QueuedPrompt) => void
  onEdit: (prompt: QueuedPrompt) => void
  onRemove: (prompt: QueuedPrompt) => void
}) {
  const { t } = useTranslation()
  if (prompts.length === 0) return null
  return (
    <section className="send-queue" aria-label={t('chat.sendQueue.title')}>
      <p className="send-queue-summary">
        <ListOrdered />
        <span className="truncate">
          {t('chat.sendQueue.count', { count: prompts.length })} ·{' '}
          {held ? t('chat.sendQueue.held') : t('chat.sendQueue.next')}
        </span>
      </p>
      <ol>
        {prompts.map((prompt) => (
          <li key={prompt.id}>
            <span className="truncate send-queue-text" title={prompt.text}>
              {prompt.text}
            </span>
            {prompt.attachments.length > 0 && (
              <span
                className="send-queue-files"
                title={t('chat.sendQueue.files', { count: prompt.attachments.length })}
              >
                <Paperclip />
                {prompt.attachments.length}
              </span>
            )}
            <button
              type="button"
              className="quiet"
              title={t('chat.sendQueue.sendNowHint')}
              onClick={() => onSendNow(prompt)}
            >
              <SendHorizontal />
              {t('chat.sendQueue.sendNow')}
            </button>
            <IconButton title={t('chat.sendQueue.edit')} onClick={() => onEdit(prompt)}>
              <Pencil />
            </IconButton>
            <IconButton title={t('common.remove')} onClick={() => onRemove(prompt)}>
              <X />
            </IconButton>
          </li>
        ))}
      </ol>
    </section>
  )
}
