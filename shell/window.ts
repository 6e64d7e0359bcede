import { EventEmitter } from 'node:events'
import type { BrowserWindowConstructorOptions, BrowserWindow as ElectronWindow } from 'electron'
import { browser } from './browser'
import { hasDisplay } from './chromium'
import { allows } from './events'
import { menuAccelerators } from './menu'
import { pages } from './network'
import { servicesFor } from './page-services'
import { PageContents } from './web-contents'

const windows = new Set<BrowserWindow>()
let lastId = 0

/** Tells the application of windows that went, or that stayed against its wish. */
export const lifecycle = new EventEmitter()

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

export class BrowserWindow
  extends EventEmitter
  implements
    Pick<
      ElectronWindow,
      | 'id'
      | 'loadFile'
      | 'loadURL'
      | 'show'
      | 'hide'
      | 'focus'
      | 'close'
      | 'destroy'
      | 'restore'
      | 'minimize'
      | 'maximize'
      | 'unmaximize'
      | 'isMaximized'
      | 'isMinimized'
      | 'isVisible'
      | 'isFocused'
      | 'isFullScreen'
      | 'setFullScreen'
      | 'isDestroyed'
      | 'setBackgroundColor'
    >
{
  readonly id: number
  readonly webContents: PageContents
  private visible: boolean
  private state: State = 'normal'
  private closing = false
  private destroyed = false

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super()
    lastId += 1
    this.id = lastId
    this.visible = options.show ?? true
    this.webContents = new PageContents(
      browser.openPage(),
      options.webPreferences ?? {},
      () => this.allowsClose(),
      servicesFor,
    )
    windows.add(this)
    pages.add(this.webContents)
    this.webContents.once('did-finish-load', () => this.emit('ready-to-show'))
    this.webContents.on('context', () =>
      this.webContents.post({ type: 'accelerators', accelerators: menuAccelerators() }),
    )
    for (const event of ['focus', 'blur'] as const) {
      this.webContents.on(event, () => this.emit(event))
    }
    this.webContents.on('visibility', (visible: boolean) => this.onVisibility(visible))
    const { width = 800, height = 600, backgroundColor } = options
    void this.setBounds({ width, height })
    if (hasDisplay()) this.webContents.once('dom-ready', () => this.keepOnScreen(width, height))
    if (backgroundColor) this.setBackgroundColor(backgroundColor)
    browser.on('closed', this.onTargetClosed).on('ended', this.onBrowserEnded)
  }

  private readonly onTargetClosed = (targetId: string) => {
    if (targetId === this.webContents.frameId) this.finish()
  }

  private readonly onBrowserEnded = () => {
    this.webContents.emit('render-process-gone', {}, { reason: 'killed', exitCode: 1 })
    this.finish()
  }

  static getAllWindows(): BrowserWindow[] {
    return [...windows]
  }

  static getFocusedWindow(): BrowserWindow | null {
    return [...windows].find((window) => window.isFocused()) ?? null
  }

  static fromWebContents(contents: unknown): BrowserWindow | null {
    return [...windows].find((window) => window.webContents === contents) ?? null
  }

  loadFile(path: string): Promise<void> {
    return this.webContents.loadFile(path)
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url)
  }

  show(): void {
    this.visible = true
    void this.bringBack()
    this.emit('show')
  }

  /** Not every desktop lets the page know that its window was minimised, so the browser is asked. */
  private async bringBack(): Promise<void> {
    try {
      const { bounds } = await this.webContents.command('Browser.getWindowForTarget', {})
      if (bounds.windowState === 'minimized') this.restore()
    } catch {
      // A window that closes meanwhile stays away.
    }
  }

  /** Nothing here hides a window whole; a minimised one is as far away as it gets. */
  hide(): void {
    this.visible = false
    this.setState('minimized')
    this.emit('hide')
  }

  focus(): void {
    this.webContents.tell('Page.bringToFront')
  }

  restore(): void {
    this.setState('normal')
    this.emit('restore')
  }

  minimize(): void {
    this.setState('minimized')
    this.emit('minimize')
  }

  maximize(): void {
    this.setState('maximized')
    this.emit('maximize')
  }

  unmaximize(): void {
    this.setState('normal')
    this.emit('unmaximize')
  }

  setFullScreen(on: boolean): void {
    this.setState(on ? 'fullscreen' : 'normal')
  }

  setBackgroundColor(color: string): void {
    const [r = 0, g = 0, b = 0] = color.startsWith('#')
      ? [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
      : (color.match(/\d+/g) ?? []).map(Number)
    this.webContents.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } })
  }

  isMinimized(): boolean {
    return this.visible && this.state === 'minimized'
  }

  isMaximized(): boolean {
    return this.state === 'maximized'
  }

  isFullScreen(): boolean {
    return this.state === 'fullscreen'
  }

  isVisible(): boolean {
    return this.visible
  }

  isFocused(): boolean {
    return this.visible && this.state !== 'minimized' && this.webContents.isFocused()
  }

  isDestroyed(): boolean {
    return this.destroyed
  }

  close(): void {
    if (this.destroyed || !this.allowsClose()) return
    this.destroy()
  }

  destroy(): void {
    this.closing = true
    const targetId = this.webContents.frameId
    if (!targetId) this.finish()
    else
      void this.webContents.command('Target.closeTarget', { targetId }).catch(() => this.finish())
  }

  private allowsClose(): boolean {
    if (this.closing) return true
    this.closing = allows(this, 'close')
    if (!this.closing) lifecycle.emit('close-cancelled')
    return this.closing
  }

  private finish(): void {
    if (this.destroyed) return
    this.destroyed = true
    browser.off('closed', this.onTargetClosed).off('ended', this.onBrowserEnded)
    windows.delete(this)
    pages.delete(this.webContents)
    this.webContents.destroy()
    this.emit('closed')
    lifecycle.emit('window-closed')
  }

  /** The user minimises and restores too, and the browser tells it by what the page sees. */
  private onVisibility(visible: boolean): void {
    if (visible === (this.state !== 'minimized')) return
    this.state = visible ? 'normal' : 'minimized'
    this.emit(visible ? 'restore' : 'minimize')
  }

  /** What reaches beyond the screen could be neither seen nor closed. */
  private async keepOnScreen(width: number, height: number): Promise<void> {
    const ask = '[screen.availWidth, screen.availHeight]'
    const room = await this.webContents.executeJavaScript(ask).catch(() => [])
    const [availWidth = width, availHeight = height] = room as number[]
    if (availWidth >= width && availHeight >= height) return
    // Its size when it is no longer maximised, or where no window manager is there to do that.
    await this.setBounds({ width: availWidth, height: availHeight })
    this.maximize()
  }

  private setState(state: State): void {
    this.state = state
    void this.setBounds({ windowState: state })
  }

  private async setBounds(bounds: {
    width?: number
    height?: number
    windowState?: State
  }): Promise<void> {
    try {
      const { windowId } = await this.webContents.command('Browser.getWindowForTarget', {})
      await this.webContents.command('Browser.setWindowBounds', { windowId, bounds })
    } catch {
      // A window that closes meanwhile needs no size.
    }
  }
}
