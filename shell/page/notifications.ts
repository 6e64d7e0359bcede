import type { ToPage } from '../messages'
import { send } from './transport'

const shown = new Map<number, Notification>()

export function showNotification(message: Extract<ToPage, { type: 'notification' }>): void {
  const { id, title, options } = message
  const notification = new Notification(title, options)
  shown.set(id, notification)
  for (const event of ['click', 'close', 'show', 'error'] as const) {
    notification.addEventListener(event, () => {
      send({ type: 'notification', id, event })
      if (event === 'close' || event === 'error') shown.delete(id)
    })
  }
}

export const closeNotification = (id: number) => shown.get(id)?.close()
