import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { App } from 'electron'
import { defaultPath, type PathName } from './app-paths'
import { browser } from './browser'
import { created } from './contents'
import { allows } from './events'
import { InstanceLock } from './instance-lock'
import { systemLanguages, systemLocale } from './system-languages'
import { BrowserWindow, lifecycle } from './window'

interface Manifest {
  name?: string
  productName?: string
  version?: string
}

class CommandLine
  implements Pick<Electron.CommandLine, 'appendSwitch' | 'hasSwitch' | 'getSwitchValue'>
{
  readonly switches = new Map<string, string | undefined>()

  appendSwitch(name: string, value?: string): void {
    this.switches.set(name.toLowerCase(), value)
  }

  hasSwitch(name: string): boolean {
    return this.switches.has(name)
  }

  getSwitchValue(name: string): string {
    return this.switches.get(name) ?? ''
  }

  toArguments(): string[] {
    return [...this.switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
  }
}

class Application
  extends EventEmitter
  implements
    Pick<
      App,
      | 'isPackaged'
      | 'getName'
      | 'setName'
      | 'getVersion'
      | 'getAppPath'
      | 'getPath'
      | 'setPath'
      | 'getLocale'
      | 'getPreferredSystemLanguages'
      | 'isReady'
      | 'whenReady'
      | 'requestSingleInstanceLock'
      | 'hasSingleInstanceLock'
      | 'releaseSingleInstanceLock'
      | 'quit'
      | 'exit'
      | 'focus'
      | 'setAppUserModelId'
      | 'setLoginItemSettings'
    >
{
  readonly isPackaged = false
  readonly commandLine = new CommandLine()
  private appPath = process.cwd()
  private manifest: Manifest | null = null
  private name: string | null = null
  private readonly paths = new Map<PathName, string>()
  private lock: InstanceLock | null = null
  private isUp = false
  private quitting = false

  /** Called by the shell's own entry, once the application's main module has loaded. */
  start(): void {
    created.on('contents', (contents) => this.emit('web-contents-created', {}, contents))
    lifecycle.on('window-closed', () => this.onWindowClosed())
    lifecycle.on('close-cancelled', () => {
      this.quitting = false
    })
    process.once('exit', () => {
      browser.kill()
      this.lock?.release()
    })
    // As in Electron, whose own listener takes the place of earlier ones and gives way to later ones.
    // It hears each signal once: the next ends the process at once.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.removeAllListeners(signal)
      process.once(signal, () => {
        if (process.listenerCount(signal) === 0) this.quit()
      })
    }
    if (this.quitting) return
    const fail = (error: Error) => {
      console.error(`The window could not open. ${error.message}`)
      this.exit(1)
    }
    browser.on('failed', fail)
    try {
      browser.start({
        profileDir: join(this.getPath('sessionData'), 'browser'),
        name: this.getName(),
        switches: this.commandLine.toArguments(),
      })
    } catch (error) {
      fail(error as Error)
    }
    this.isUp = true
    this.emit('ready', {}, {})
  }

  isReady(): boolean {
    return this.isUp
  }

  whenReady(): Promise<void> {
    return new Promise((resolve) => {
      if (this.isUp) resolve()
      else this.once('ready', () => resolve())
    })
  }

  setAppPath(path: string): void {
    this.appPath = resolve(path)
  }

  getAppPath(): string {
    return this.appPath
  }

  getName(): string {
    const { productName, name } = this.readManifest()
    return this.name ?? productName ?? name ?? 'Electron'
  }

  setName(name: string): void {
    this.name = name
  }

  getVersion(): string {
    return this.readManifest().version ?? ''
  }

  getPath(name: PathName): string {
    const found = this.paths.get(name)
    if (found) return found
    return name === 'sessionData' ? this.getPath('userData') : defaultPath(name, this.getName())
  }

  setPath(name: string, path: string): void {
    this.paths.set(name as PathName, path)
  }

  getLocale(): string {
    return systemLocale()
  }

  getPreferredSystemLanguages(): string[] {
    return systemLanguages()
  }

  requestSingleInstanceLock(additionalData: Record<string, unknown> = {}): boolean {
    this.lock ??= new InstanceLock(this.getPath('userData'))
    const launch = { argv: process.argv, workingDirectory: process.cwd() }
    const isFirst = this.lock.acquire(launch, ({ argv, workingDirectory }) =>
      this.emit('second-instance', {}, argv, workingDirectory, additionalData),
    )
    if (!isFirst) this.lock = null
    return isFirst
  }

  hasSingleInstanceLock(): boolean {
    return this.lock !== null
  }

  releaseSingleInstanceLock(): void {
    this.lock?.release()
    this.lock = null
  }

  focus(): void {
    BrowserWindow.getAllWindows()[0]?.focus()
  }

  setAppUserModelId(): void {}

  /** Windows and macOS know login items; elsewhere this does nothing, as in the real shell. */
  setLoginItemSettings(): void {}

  quit(): void {
    if (this.quitting) return
    if (!this.isUp) {
      this.quitting = true
      this.exit()
      return
    }
    this.quitting = allows(this, 'before-quit')
    if (!this.quitting) return
    const windows = BrowserWindow.getAllWindows()
    if (windows.length === 0) this.shutDown()
    for (const window of windows) window.close()
  }

  exit(code = 0): void {
    this.emit('quit', {}, code)
    process.exit(code)
  }

  private shutDown(): void {
    if (!allows(this, 'will-quit')) {
      this.quitting = false
      return
    }
    void browser.stop().then(() => this.exit())
  }

  private onWindowClosed(): void {
    if (BrowserWindow.getAllWindows().length > 0) return
    if (this.quitting) this.shutDown()
    else if (this.listenerCount('window-all-closed') > 0) this.emit('window-all-closed', {})
    else this.quit()
  }

  private readManifest(): Manifest {
    this.manifest ??= JSON.parse(readFileSync(join(this.appPath, 'package.json'), 'utf8'))
    return this.manifest!
  }
}

export const app = new Application()
