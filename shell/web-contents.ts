import { EventEmitter } from 'node:events'
import { pathToFileURL } from 'node:url'
import type { Session, WebContents, WebPreferences, WindowOpenHandlerResponse } from 'electron'
import { guestOrigin, toAppUrl, toBrowserUrl } from './addresses'
import type { PageTarget } from './browser'
import type { DevTools, Events } from './devtools'
import { allows } from './events'
import { listFolder } from './folders'
import { answerInvoke, takeMessage } from './ipc-main'
import { BINDING, type FromPage, type GuestRequest, RECEIVER, type ToPage } from './messages'
import { pageScript } from './page-script'
import { sessionOf } from './session'
import { Frame } from './web-frame'

const PICKED_FILES = '__shellFiles'

type OpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0]

let lastId = 0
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

  /** Whether the content may go where it wants to. */
  allowsNavigation(url: string): boolean {
    const appUrl = toAppUrl(url)
    const details = { url: appUrl, isMainFrame: true, isSameDocument: false }
    return allows(this, 'will-navigate', details, appUrl, false, true)
  }
}

/** The content of a window: the application's page. */
export class PageContents
  extends Contents
  implements
    Pick<
      WebContents,
      | 'id'
      | 'session'
      | 'getType'
      | 'isDestroyed'
      | 'setWindowOpenHandler'
      | 'send'
      | 'getURL'
      | 'loadURL'
      | 'loadFile'
      | 'reload'
      | 'reloadIgnoringCache'
      | 'executeJavaScript'
      | 'isFocused'
    >
{
  readonly guests = new Set<Contents & { url: string; frameId?: string }>()
  /** A navigation that we asked for is not the page's wish, and nobody is asked about it. */
  private ownNavigations = 0
  private target: PageTarget | null = null
  private readonly attached: Promise<PageTarget>
  private readonly frames = new Map<string, Frame>()
  private readonly frameOfContext = new Map<number, string>()
  private mainContext: number | null = null
  private outbox: ToPage[] = []
  private focused = false
  private leavingPage = false
  /** A window starts with a blank page of the browser's, which is nobody's business. */
  private hasPage = false
  private lastDialog = 0
  private readonly dialogs = new Map<number, (answer: unknown) => void>()

  constructor(
    attached: Promise<PageTarget>,
    private readonly preferences: WebPreferences,
    /** Asked when the user closes the window; true lets it close. */
    private readonly allowsClose: () => boolean,
  ) {
    super('window', sessionOf(preferences.partition))
    this.attached = attached.then((target) => this.attach(target))
    this.attached.catch(() => {})
    created.emit('contents', this)
  }

  get frameId(): string | undefined {
    return this.target?.targetId
  }

  get mainFrame(): Frame | undefined {
    return this.frameId ? this.frames.get(this.frameId) : undefined
  }

  getURL(): string {
    return this.mainFrame?.url ?? ''
  }

  isFocused(): boolean {
    return this.focused
  }

  async loadFile(path: string): Promise<void> {
    await this.loadURL(pathToFileURL(path).href)
  }

  async loadURL(url: string): Promise<void> {
    const { devtools, sessionId } = await this.attached
    const loaded = new Promise<void>((resolve) => this.once('did-finish-load', resolve))
    this.ownNavigations += 1
    const { errorText } = await devtools.send(
      'Page.navigate',
      { url: toBrowserUrl(url) },
      sessionId,
    )
    if (errorText) throw new Error(`${errorText} loading '${url}'`)
    await loaded
  }

  reload(): void {
    void this.reloadPage(false)
  }

  reloadIgnoringCache(): void {
    void this.reloadPage(true)
  }

  private async reloadPage(ignoreCache: boolean): Promise<void> {
    this.ownNavigations += 1
    await this.command('Page.reload', { ignoreCache })
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const { result, exceptionDetails } = await this.command('Runtime.evaluate', {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description)
    return result.value
  }

  /** An edit of the page's own, as its keys do it. */
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll'): void {
    void this.command('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
  }

  send(channel: string, ...args: unknown[]): void {
    this.post({ type: 'push', channel, args })
  }

  /** Hands a message to the page; those of one turn travel together. */
  post(message: ToPage): void {
    if (this.outbox.length === 0) queueMicrotask(() => this.flush())
    this.outbox.push(message)
  }

  /** Shows a dialog in the page; undefined when the page went away under it. */
  ask(kind: 'message' | 'open' | 'save', options: unknown): Promise<unknown> {
    this.lastDialog += 1
    const id = this.lastDialog
    return new Promise((resolve) => {
      this.dialogs.set(id, resolve)
      this.post({ type: 'dialog', id, kind, options })
    })
  }

  allowsNavigationTo(url: string): boolean {
    if (this.ownNavigations > 0) {
      this.ownNavigations -= 1
      return true
    }
    return this.allowsNavigation(url)
  }

  destroy(): void {
    if (this.destroyed) return
    this.destroyed = true
    this.dismissDialogs()
    this.emit('destroyed')
  }

  async command<C extends Parameters<DevTools['send']>[0]>(
    method: C,
    params?: Parameters<typeof DevTools.prototype.send<C>>[1],
  ) {
    const { devtools, sessionId } = await this.attached
    return devtools.send(method, params, sessionId)
  }

  private flush(): void {
    const messages = this.outbox
    this.outbox = []
    if (!this.target || this.mainContext === null) return
    const { devtools, sessionId } = this.target
    devtools
      .send(
        'Runtime.callFunctionOn',
        {
          executionContextId: this.mainContext,
          functionDeclaration: `(text) => globalThis.${RECEIVER}?.(JSON.parse(text))`,
          arguments: [{ value: JSON.stringify(messages) }],
          silent: true,
        },
        sessionId,
      )
      // The page was left meanwhile.
      .catch(() => {})
  }

  private async attach(target: PageTarget): Promise<PageTarget> {
    this.target = target
    const { devtools, sessionId, targetId } = target
    this.frames.set(targetId, new Frame(targetId, null))
    this.listen(devtools, sessionId)
    // The browser forgets what a navigation overtakes, so none may start before these are in.
    await Promise.all([
      devtools.send('Page.enable', {}, sessionId),
      devtools.send('Runtime.enable', undefined, sessionId),
      devtools.send('Runtime.addBinding', { name: BINDING }, sessionId),
      devtools.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: pageScript(this.preferences.preload) },
        sessionId,
      ),
    ])
    return target
  }

  private listen(devtools: DevTools, session: string): void {
    const on = <E extends keyof Events>(event: E, take: (params: Events[E][0]) => void) =>
      devtools.on(event, (params, sessionId) => {
        if (sessionId === session) take(params)
      })
    const isMain = (frameId: string) => frameId === this.frameId

    on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      const parent = this.frames.get(parentFrameId) ?? null
      this.frames.set(frameId, new Frame(frameId, parent as never))
    })
    on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.forgetFrame(frameId)
    })
    on('Page.frameNavigated', ({ frame }) => {
      this.frames.get(frame.id)?.navigate(frame.url + (frame.urlFragment ?? ''))
      if (isMain(frame.id) && !/^(about|data):/.test(frame.url)) this.hasPage = true
    })
    on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      this.frames.get(frameId)?.navigate(url)
    })
    on('Page.frameStartedLoading', ({ frameId }) => {
      if (isMain(frameId)) this.emit('did-start-loading')
    })
    on('Page.frameStoppedLoading', ({ frameId }) => {
      if (isMain(frameId)) this.emit('did-stop-loading')
    })
    on('Page.frameScheduledNavigation', ({ frameId }) => {
      if (isMain(frameId)) this.leavingPage = true
    })
    on('Page.frameClearedScheduledNavigation', ({ frameId }) => {
      if (isMain(frameId)) this.leavingPage = false
    })
    on('Page.domContentEventFired', () => {
      if (this.hasPage) this.emit('dom-ready')
    })
    on('Page.loadEventFired', () => {
      if (!this.hasPage) return
      // With a gesture, since the browser asks before a close only where the user has been active.
      this.executeJavaScript('document.hasFocus()', true).then(
        (focused) => this.setFocus(focused === true),
        () => {},
      )
      this.emit('did-finish-load')
    })
    on('Page.javascriptDialogOpening', ({ type }) => {
      const isClose = type === 'beforeunload' && !this.leavingPage && this.ownNavigations === 0
      const accept = isClose ? this.allowsClose() : true
      void this.command('Page.handleJavaScriptDialog', { accept }).catch(() => {})
    })
    on('Inspector.targetCrashed', () =>
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 }),
    )
    on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean }
      this.frameOfContext.set(context.id, frameId)
      if (!isDefault || !isMain(frameId)) return
      this.mainContext = context.id
      this.dismissDialogs()
      this.emit('context')
    })
    on('Runtime.executionContextsCleared', () => {
      this.frameOfContext.clear()
      this.mainContext = null
    })
    on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== BINDING) return
      const frame = this.frames.get(this.frameOfContext.get(executionContextId) ?? '')
      void this.take(JSON.parse(payload), frame)
    })
  }

  private setFocus(focused: boolean): void {
    if (focused === this.focused) return
    this.focused = focused
    this.emit(focused ? 'focus' : 'blur')
  }

  private forgetFrame(frameId: string): void {
    this.frames.delete(frameId)
    for (const guest of this.guests) {
      if (guest.frameId === frameId) this.guests.delete(guest)
    }
  }

  private dismissDialogs(): void {
    for (const settle of this.dialogs.values()) settle(undefined)
    this.dialogs.clear()
  }

  private async take(message: FromPage, frame: Frame | undefined): Promise<void> {
    const sender = this as unknown as WebContents
    if (message.type === 'invoke' || message.type === 'send') {
      for (const index of message.holes) message.args[index] = undefined
    }
    switch (message.type) {
      case 'invoke': {
        const answer = await answerInvoke(sender, frame, message.channel, message.args)
        return this.post({ type: 'reply', id: message.id, ...answer })
      }
      case 'send':
        return takeMessage(sender, frame, message.channel, message.args)
      case 'service': {
        const { id, name, args } = message
        try {
          const service = this.services[name] as (...values: unknown[]) => unknown
          this.post({ type: 'reply', id, value: await service(...args) })
        } catch (error) {
          this.post({ type: 'reply', id, error: String(error) })
        }
        return
      }
      case 'dialog':
        this.dialogs.get(message.id)?.(message.answer)
        this.dialogs.delete(message.id)
        return
      case 'open-window': {
        const { url, frameName, features } = message
        this.openHandler({ url: toAppUrl(url), frameName, features } as Parameters<OpenHandler>[0])
        return
      }
      case 'focus':
        return this.setFocus(message.focused)
      default:
        this.emit('shell-message', message)
    }
  }

  private readonly services = {
    listFolder,
    pathsOfFiles: (count: number) =>
      Promise.all(Array.from({ length: count }, (_, index) => this.pathOfFile(index))),
    attachGuest: (request: GuestRequest) => this.attachGuest(request),
  }

  private async pathOfFile(index: number): Promise<string> {
    const { result } = await this.command('Runtime.evaluate', {
      expression: `${PICKED_FILES}[${index}]`,
    })
    const objectId = result.objectId!
    const { path } = await this.command('DOM.getFileInfo', { objectId })
    void this.command('Runtime.releaseObject', { objectId }).catch(() => {})
    return path
  }

  private async attachGuest({ src, partition, plugins }: GuestRequest) {
    const preferences: WebPreferences = { plugins, partition }
    const params = { src, partition }
    if (!allows(this, 'will-attach-webview', {}, preferences, params)) return null
    const url = toBrowserUrl(params.src, guestOrigin(partition))
    const guest = Object.assign(new Contents('webview', sessionOf(partition)), { url })
    this.guests.add(guest)
    created.emit('contents', guest)
    this.emit('did-attach-webview', {}, guest)
    const scripts = preferences.javascript === false ? '' : 'allow-scripts allow-forms'
    // A sandboxed frame has no viewer for PDF files.
    return { url, sandbox: preferences.plugins ? null : `allow-same-origin ${scripts}`.trim() }
  }
}
