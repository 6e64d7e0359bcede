import type { Notification } from 'electron'
import { appLog } from './app-log'

/** macOS refuses the notifications of an unsigned application, and tells that only by this event. */
export function showNotification(notification: Notification): void {
  notification.on('failed', (_event, error) =>
    appLog.warn('notifications', 'The system did not show a notification', error),
  )
  notification.show()
}
