import './cards.css'
import { Info } from 'lucide-react'
import { useEffect } from 'react'
import { type TextKey, useTranslation } from '../../i18n'
import { useAppStore } from '../../store'
import type { ChatHint as Hint } from '../../store/chat/messages'

const CHAT_HINT_TIMEOUT_MS = 4000
const CHAT_HINT_LABEL_KEYS = {
  noTeamTasks: 'chat.hints.noTeamTasks',
  noProject: 'sidebar.newSessionButton.titleNoProject',
} satisfies Record<Hint['kind'], TextKey>

/** A short notice above the composer that goes away by itself. */
export function ChatHint({ className = '' }: { className?: string }) {
  const { t } = useTranslation()
  const hint = useAppStore((state) => state.chatHint)
  const dismiss = useAppStore((state) => state.dismissChatHint)

  useEffect(() => {
    if (!hint) return
    const timer = setTimeout(dismiss, CHAT_HINT_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [hint, dismiss])

  if (!hint) return null
  return (
    <div role="status" className={`notice info chat-hint ${className}`}>
      <Info size={14} />
      {t(CHAT_HINT_LABEL_KEYS[hint.kind])}
    </div>
  )
}
