import { app, type BrowserWindow, Menu, Notification, Tray } from 'electron'
import { i18n, t } from '../../shared/i18n'
import { endsWithApp } from '../base/lifetime'
import { showNotification } from '../base/show-notification'
import { bringForward } from './main-window'
import { detectLinuxTrayHost } from './tray-host'

export interface TrayDeps {
  getWindow(): BrowserWindow | null
  quit(): void
  iconPath: string
  hasSeenHint: boolean
  onHintShown(): void
}

const trayIsSupported = (platform: string): boolean => platform === 'win32' || platform === 'linux'

export const shouldHideToTray = (state: {
  isQuitting: boolean
  enabled: boolean
  platform: string
  trayAvailable: boolean
}): boolean =>
  !state.isQuitting && state.enabled && trayIsSupported(state.platform) && state.trayAvailable

/** The tray icon, and whether the window may hide behind it. */
export class AppTray {
  private deps: TrayDeps | null = null
  private icon: Tray | null = null
  private enabled = false
  private available = false
  private hintSeen = false
  private warned = false

  setup(deps: TrayDeps): void {
    this.deps = deps
    this.hintSeen = deps.hasSeenHint
    i18n.on('languageChanged', () => this.applyTexts())
    endsWithApp('tray icon', () => this.destroy())
  }

  hidesWindow(isQuitting: boolean): boolean {
    const { enabled, available: trayAvailable } = this
    return shouldHideToTray({ isQuitting, enabled, trayAvailable, platform: process.platform })
  }

  setEnabled(enabled: boolean): void {
    this.enabled = enabled
    if (!enabled) {
      const hadIcon = this.icon !== null
      this.destroy()
      if (hadIcon) this.showWindow()
      return
    }
    this.icon ??= this.createIcon()
    if (!this.icon) {
      this.available = false
      this.warnWithoutTray()
    } else if (process.platform === 'linux') void this.probeHost()
    else this.available = true
  }

  destroy(): void {
    this.icon?.destroy()
    this.icon = null
    this.available = false
  }

  /** Tells the user once where the window went. */
  notifyFirstHide(): void {
    if (this.hintSeen) return
    this.hintSeen = true
    this.deps?.onHintShown()
    this.notify(t('tray.stillRunningTitle'), t('tray.stillRunningBody'))
  }

  private async probeHost(): Promise<void> {
    this.available = false
    const { icon } = this
    const hasHost = await detectLinuxTrayHost()
    if (this.icon !== icon) return
    this.available = hasHost
    if (!hasHost) this.warnWithoutTray()
  }

  private createIcon(): Tray | null {
    if (!this.deps || !trayIsSupported(process.platform)) return null
    try {
      this.icon = new Tray(this.deps.iconPath)
      this.applyTexts()
      this.icon.on('click', () => this.showWindow())
      return this.icon
    } catch (error) {
      console.error('[tray] Failed to create tray icon:', error)
      return null
    }
  }

  private applyTexts(): void {
    this.icon?.setToolTip(app.getName())
    this.icon?.setContextMenu(
      Menu.buildFromTemplate([
        { label: t('tray.show'), click: () => this.showWindow() },
        { type: 'separator' },
        { label: t('app.quit'), click: () => this.deps?.quit() },
      ]),
    )
  }

  private showWindow(): void {
    const window = this.deps?.getWindow()
    if (window) bringForward(window)
  }

  private warnWithoutTray(): void {
    if (this.warned) return
    this.warned = true
    console.error(
      '[tray] No system-tray host detected; "Minimize to tray on close" will fall back to closing normally.',
    )
    this.notify(t('tray.unavailableTitle'), t('tray.unavailableBody'))
  }

  private notify(title: string, body: string): void {
    if (!Notification.isSupported()) return
    showNotification(new Notification({ title, body, icon: this.deps?.iconPath }))
  }
}
