import { EventEmitter, once } from 'node:events'
import { BLANK_PAGE } from './addresses'
import { type Chromium, type LaunchOptions, launchChromium } from './chromium'
import type { DevTools, PageTarget } from './devtools'
import { serveRequests } from './network'

type Settings = Pick<LaunchOptions, 'profileDir' | 'name' | 'switches'>

/** The one Chromium behind all windows. It ends with the last of them. */
class Browser extends EventEmitter {
  private settings: Settings | null = null
  private chromium: Chromium | null = null
  private startTarget: Promise<PageTarget> | null = null
  /** Windows that the application asked for, as far as the browser has answered. */
  private readonly own = new Set<string>()
  private readonly opening = new Set<Promise<string>>()

  /** Starts with a first window, which waits for whoever opens one. */
  start(settings: Settings): void {
    this.settings = settings
    const chromium = launchChromium({ ...settings, url: BLANK_PAGE, width: 1400, height: 900 })
    this.chromium = chromium
    const ended = new Promise<never>((_, reject) => {
      chromium.process.once('error', reject)
      chromium.process.once('exit', (code, signal) =>
        reject(new Error(`Chromium ended (${signal ?? code})`)),
      )
    })
    const firstPage = this.firstPage(chromium.devtools)
    let hasOpened = false
    firstPage.then(() => {
      hasOpened = true
    })
    ended.catch((error) => {
      if (this.chromium !== chromium) return
      this.chromium = null
      this.startTarget = null
      if (hasOpened) this.emit('ended')
      else this.emit('failed', error)
    })
    this.startTarget = Promise.race([ended, firstPage])
    this.startTarget.catch(() => {})
  }

  private firstPage(devtools: DevTools): Promise<PageTarget> {
    serveRequests(devtools)
    let hasFirst = false
    const page = new Promise<PageTarget>((resolve) => {
      devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo }, parent) => {
        if (parent !== undefined || targetInfo.type !== 'page') return
        const { targetId } = targetInfo
        if (hasFirst) void this.closeStranger(devtools, targetId)
        else this.own.add(targetId)
        hasFirst = true
        // Nobody answered the browser's own request for it, and an error would stand there.
        if (this.startTarget) {
          devtools.send('Page.navigate', { url: BLANK_PAGE }, sessionId).catch(() => {})
        }
        resolve({ devtools, sessionId, targetId })
      })
    })
    devtools.on('Target.detachedFromTarget', ({ targetId }) => this.emit('closed', targetId))
    devtools
      .send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: false,
        flatten: true,
        filter: [{ type: 'page' }],
      })
      .catch(() => {})
    // Refuses everything without a question; a page gets its own grants when it loads.
    devtools.send('Browser.grantPermissions', { permissions: [] }).catch(() => {})
    return page
  }

  /** A page has ways to open a window that nobody is asked about. */
  private async closeStranger(devtools: DevTools, targetId: string): Promise<void> {
    await Promise.allSettled(this.opening)
    if (this.own.has(targetId)) return
    await devtools.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  async openPage(): Promise<PageTarget> {
    if (!this.settings) throw new Error('Cannot create a window before the app is ready')
    if (!this.chromium) this.start(this.settings)
    const start = this.startTarget
    this.startTarget = null
    if (start) return start
    const { devtools } = this.chromium!
    const creation = devtools
      .send('Target.createTarget', { url: 'about:blank', newWindow: true })
      .then(({ targetId }) => {
        this.own.add(targetId)
        return targetId
      })
      .finally(() => this.opening.delete(creation))
    this.opening.add(creation)
    const targetId = await creation
    const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true })
    return { devtools, sessionId, targetId }
  }

  async stop(): Promise<void> {
    const { chromium } = this
    if (!chromium) return
    this.chromium = null
    const { process: child, devtools } = chromium
    const exit = once(child, 'exit')
    devtools.send('Browser.close').catch(() => {})
    const timer = setTimeout(() => child.kill('SIGKILL'), 3000)
    await exit
    clearTimeout(timer)
  }

  kill(): void {
    this.chromium?.process.kill('SIGKILL')
    this.chromium = null
  }
}

export const browser = new Browser()
