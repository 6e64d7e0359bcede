import { app, dialog } from 'electron'
import { messageOf } from '../../shared/values'
import { appLog } from '../base/app-log'

/** Without a window nobody could see or end the process, and it would keep the lock. */
export function giveUp(error: unknown): void {
  appLog.error('app', 'Failed to start', error)
  appLog.flushSync()
  dialog.showErrorBox(app.getName(), messageOf(error))
  app.exit(1)
}
