import { Square } from 'lucide-react'
import { inBackground } from '../../failures'
import { useTranslation } from '../../i18n'
import type { ChatMessage } from '../../model/messages/types'
import { useAppStore } from '../../store'

export function SystemMessage({ message }: { message: ChatMessage }) {
  const { t } = useTranslation()
  return (
    <div className={`chat-note${message.isError ? ' error' : ''}`}>
      <span>{message.content}</span>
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
