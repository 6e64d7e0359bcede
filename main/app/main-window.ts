import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { app, BrowserWindow, shell } from 'electron'
import { appLog } from '../base/app-log'
import { isTrustedRendererUrl, pageSource } from '../base/trusted-sender'
import type { EditorGuard } from './editor-guard'
import { grantPagePermissions } from './permissions'
import { guardPreviews, type PreviewPlace } from './preview-session'

const WINDOW_WIDTH = 1400
const WINDOW_HEIGHT = 900
const MIN_WINDOW_WIDTH = 800
const MIN_WINDOW_HEIGHT = 600
/** A page that crashes again within this time is not reloaded: that could go on for ever. */
const REVIVAL_INTERVAL_MS = 60_000

export interface MainWindowDeps {
  editorGuard: EditorGuard
  iconPath: string
  previews: PreviewPlace
  /** Whether a close hides the window; called for each close. */
  hidesOnClose(): boolean
  onHidden(): void
}

export function bringForward(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}

/** The one window, which comes and goes while the application stays. */
export class MainWindow {
  private window: BrowserWindow | null = null
  private revivedAt = Number.NEGATIVE_INFINITY
  isHung = false

  constructor(private readonly deps: MainWindowDeps) {}

  readonly get = (): BrowserWindow | null => this.window

  show(): void {
    if (this.window) bringForward(this.window)
    else this.create()
  }

  async reload(ignoreCache: boolean): Promise<void> {
    const { window } = this
    if (!window || !(await this.deps.editorGuard.allowsLoss(window))) return
    if (window.isDestroyed()) return
    if (ignoreCache) window.webContents.reloadIgnoringCache()
    else window.webContents.reload()
  }

  create(): void {
    const window = new BrowserWindow({
      width: WINDOW_WIDTH,
      height: WINDOW_HEIGHT,
      minWidth: MIN_WINDOW_WIDTH,
      minHeight: MIN_WINDOW_HEIGHT,
      title: app.getName(),
      backgroundColor: '#0a0a0a',
      icon: this.deps.iconPath,
      show: false,
      autoHideMenuBar: true,
      webPreferences: {
        preload: join(app.getAppPath(), 'dist', 'bridge', 'index.js'),
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        webSecurity: true,
        allowRunningInsecureContent: false,
        experimentalFeatures: false,
        webviewTag: true,
      },
    })
    this.window = window
    window.once('ready-to-show', () => bringForward(window))
    this.guardClose(window)
    this.guardPage(window)

    const { devServerUrl, indexFile } = pageSource()
    // Not `loadFile`, which leaves a "%" in the path as it is.
    window.loadURL(devServerUrl || pathToFileURL(indexFile).href).catch((error: unknown) => {
      if (window.isDestroyed()) return
      console.error('The page did not load:', error)
      // Hidden it would stay for ever, and with it the application.
      bringForward(window)
    })
  }

  private guardClose(window: BrowserWindow): void {
    const { editorGuard, hidesOnClose, onHidden } = this.deps
    window.on('close', (event) => {
      if (hidesOnClose()) {
        event.preventDefault()
        window.hide()
        onHidden()
      } else if (editorGuard.needsPrompt()) {
        event.preventDefault()
        void editorGuard.allowsLoss(window).then((discard) => {
          if (discard && !window.isDestroyed()) window.close()
        })
      }
    })
    window.on('closed', () => {
      if (this.window === window) this.window = null
    })
  }

  /** The agents work on; without a page nobody would see them. */
  private revive(window: BrowserWindow, reason: string): void {
    appLog.error('window', "The page's process ended", reason)
    if (performance.now() - this.revivedAt < REVIVAL_INTERVAL_MS) return
    this.revivedAt = performance.now()
    window.webContents.reload()
  }

  private guardPage(window: BrowserWindow): void {
    const { editorGuard, previews } = this.deps
    const page = window.webContents
    // Not when a load starts: one that is cancelled leaves the edit where it is.
    page.on('did-navigate', () => {
      this.isHung = false
      editorGuard.reset()
    })
    page.on('unresponsive', () => {
      this.isHung = true
    })
    page.on('responsive', () => {
      this.isHung = false
    })
    page.on('render-process-gone', (_, { reason }) => {
      editorGuard.reset()
      // Closing the window may end the process first.
      setImmediate(() => {
        if (!window.isDestroyed()) this.revive(window, reason)
      })
    })
    page.setWindowOpenHandler(({ url }) => {
      if (/^https?:\/\//.test(url)) void shell.openExternal(url)
      return { action: 'deny' }
    })
    page.on('will-navigate', (event) => {
      if (!isTrustedRendererUrl(event.url, pageSource())) event.preventDefault()
    })
    grantPagePermissions(page.session)
    guardPreviews(page, previews)
  }
}
