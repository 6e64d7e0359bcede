import { CircleAlert, X } from 'lucide-react'
import { useEffect } from 'react'
import { truncateTitle } from '../../shared/prompts/session-preview'
import type { ExtensionUiRequest } from '../../shared/types/agent'
import { IconButton } from '../controls/icon-button'
import { useTranslation } from '../i18n'

const NOTIFY_TOAST_TIMEOUT_MS = 5000
/** More than anybody reads in that time; the browser takes minutes for a line of megabytes. */
const MAX_SHOWN_CHARS = 5000

export function NotifyToast({
  notification: { message, notifyType },
  onDismiss,
}: {
  notification: ExtensionUiRequest
  onDismiss: () => void
}) {
  const { t } = useTranslation()
  useEffect(() => {
    const timer = setTimeout(onDismiss, NOTIFY_TOAST_TIMEOUT_MS)
    return () => clearTimeout(timer)
  }, [onDismiss])
  const tone = notifyType === 'warning' || notifyType === 'error' ? notifyType : ''
  return (
    <div className={`card notify-toast ${tone}`} role="status">
      <CircleAlert />
      <p>{truncateTitle(message ?? t('chat.extensionUi.notificationFallback'), MAX_SHOWN_CHARS)}</p>
      <IconButton title={t('common.dismiss')} onClick={onDismiss}>
        <X />
      </IconButton>
    </div>
  )
}
