import { CircleAlert, Square } from 'lucide-react'
import { inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import { boundAccents } from '../../model/messages/bounded-accents'
import type { ChatMessage } from '../../model/messages/types'
import { useAppStore } from '../../store'
import { reasonIn } from '../model/failure-reason'

export function SystemMessage({ message }: { message: ChatMessage }) {
  const { t } = useTranslation()
  const { isError = false } = message
  const content = boundAccents(message.content)
  const reason = isError ? reasonIn(content) : undefined
  return (
    <div className={`chat-note${isError ? ' error' : ''}`}>
      {isError && <CircleAlert />}
      <div>
        {reason ?? content}
        {reason !== undefined && <span className="chat-note-source">{content}</span>}
      </div>
      {message.historyTruncation && (
        <button
          type="button"
          className="link"
          onClick={() => inBackground(useAppStore.getState().openSessionHistory())}
        >
          {t('store.messages.showAllHistory')}
        </button>
      )}
    </div>
  )
}

export function StoppedNotice({ className = '' }: { className?: string }) {
  const { t } = useTranslation()
  return (
    <div className={`chat-stopped ${className}`}>
      <Square />
      {t('chat.message.stopped')}
    </div>
  )
}
