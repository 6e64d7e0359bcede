import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import type { Notification as ElectronNotification, NotificationConstructorOptions } from 'electron'
import { lookup } from 'mrmime'
import { BrowserWindow } from './window'

let lastId = 0

function iconOf(path: unknown): string | undefined {
  if (typeof path !== 'string' || !path) return undefined
  try {
    return `data:${lookup(path)};base64,${readFileSync(path, 'base64')}`
  } catch {
    return undefined
  }
}

/** A desktop notification, shown by the browser on behalf of a window. */
export class Notification
  extends EventEmitter
  implements Pick<ElectronNotification, 'title' | 'body' | 'show' | 'close'>
{
  readonly title: string
  readonly body: string
  private readonly id: number
  private window: BrowserWindow | undefined

  constructor(private readonly options: NotificationConstructorOptions = {}) {
    super()
    lastId += 1
    this.id = lastId
    this.title = options.title ?? ''
    this.body = options.body ?? ''
  }

  /** Without a window there is nobody to show one. */
  static isSupported(): boolean {
    return BrowserWindow.getAllWindows().length > 0
  }

  show(): void {
    this.window = BrowserWindow.getAllWindows()[0]
    const page = this.window?.webContents
    const relay = (id: number, event: string) => {
      if (id !== this.id) return
      if (event === 'close' || event === 'error') page?.off('notification', relay)
      if (event === 'error') this.emit('failed', {}, 'The browser refused it')
      else this.emit(event, {})
    }
    page?.on('notification', relay)
    const { silent } = this.options
    const options = { body: this.body, icon: iconOf(this.options.icon), silent }
    page?.post({ type: 'notification', id: this.id, title: this.title, options })
  }

  close(): void {
    this.window?.webContents.post({ type: 'close-notification', id: this.id })
  }
}
