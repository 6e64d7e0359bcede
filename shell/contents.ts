import { EventEmitter } from 'node:events'
import type { Session, WebContents, WindowOpenHandlerResponse } from 'electron'
import { toAppUrl } from './addresses'
import { allows } from './events'

export type OpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0]

let lastId = 0

/** Tells of every new content. */
export const created = new EventEmitter()

/** What every page and every embedded view has. */
export class Contents extends EventEmitter {
  readonly id: number
  protected openHandler: OpenHandler = () => ({ action: 'deny' }) as WindowOpenHandlerResponse
  protected destroyed = false

  constructor(
    private readonly type: 'window' | 'webview',
    readonly session: Session,
  ) {
    super()
    lastId += 1
    this.id = lastId
  }

  getType(): 'window' | 'webview' {
    return this.type
  }

  isDestroyed(): boolean {
    return this.destroyed
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.openHandler = handler
  }

  /** Whether a frame may go where it wants to. `will-navigate` covers the main frame only. */
  allowsNavigation(url: string, isMainFrame: boolean): boolean {
    const appUrl = toAppUrl(url)
    const details = { url: appUrl, isMainFrame, isSameDocument: false }
    if (!allows(this, 'will-frame-navigate', details)) return false
    return !isMainFrame || allows(this, 'will-navigate', details, appUrl, false, true)
  }
}

/** An embedded view: a frame of the page with a content of its own. */
export type Guest = Contents & { url: string; frameId?: string }
