import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath, format } from 'node:url'
import type { WebContents, WebPreferences } from 'electron'
import { BLANK_PAGE, toAppUrl, toBrowserUrl } from './addresses'
import { Contents, created, type Guest, type OpenHandler } from './contents'
import type { DevTools, Events, PageTarget } from './devtools'
import { answerInvoke, takeMessage } from './ipc-main'
import {
  BINDING,
  type Dialogs,
  type FromPage,
  RECEIVER,
  type Services,
  type ToPage,
} from './messages'
import { servePageFolder } from './network'
import { pageScript, workerScript } from './page-script'
import { Parcels } from './parcels'
import { grantedPermissions } from './permissions'
import { fetchableSchemes } from './protocol'
import { sessionOf } from './session'

/** After so long a page that answers nothing counts as hung. */
const HANG_MS = 5000
const LOOK_MS = 1000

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
  readonly guests = new Set<Guest>()
  readonly parcels = new Parcels()
  /** A navigation that we asked for is not the page's wish, and nobody is asked about it. */
  private ownNavigations = 0
  private target: PageTarget | null = null
  private readonly attached: Promise<PageTarget>
  /** Settles once the bridge is in place for every page that loads afterwards. */
  private prepared: Promise<unknown> = Promise.resolve()
  private readonly services: Services
  private address = 'about:blank'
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
    servicesFor: (page: PageContents) => Services,
  ) {
    super('window', sessionOf(preferences.partition))
    this.services = servicesFor(this)
    this.attached = attached.then((target) => this.attach(target))
    this.attached.catch(() => {})
    created.emit('contents', this)
  }

  get frameId(): string | undefined {
    return this.target?.targetId
  }

  getURL(): string {
    return toAppUrl(this.address)
  }

  isFocused(): boolean {
    return this.focused
  }

  /** Spells the address as Electron does, which is not as `pathToFileURL` does. */
  loadFile(path: string): Promise<void> {
    return this.loadURL(new URL(format({ protocol: 'file', slashes: true, pathname: path })).href)
  }

  async loadURL(address: string): Promise<void> {
    if (address.startsWith('file:')) servePageFolder(fileURLToPath(address))
    const { devtools, sessionId } = await this.attached
    const url = toBrowserUrl(address)
    const permissions = await grantedPermissions(this, address)
    await Promise.all([
      // The browser answers none of the preparations while a navigation is under way.
      this.prepared,
      devtools.send('Browser.grantPermissions', { origin: new URL(url).origin, permissions }),
    ])
    const loaded = new Promise<void>((resolve) => this.once('did-finish-load', resolve))
    this.ownNavigations += 1
    const { errorText } = await devtools.send('Page.navigate', { url }, sessionId)
    if (errorText) throw new Error(`${errorText} loading '${address}'`)
    await loaded
  }

  reload(ignoreCache = false): void {
    this.ownNavigations += 1
    this.tell('Page.reload', { ignoreCache })
  }

  reloadIgnoringCache(): void {
    this.reload(true)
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
    this.tell('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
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
  ask(kind: keyof Dialogs, options: unknown): Promise<unknown> {
    this.lastDialog += 1
    const id = this.lastDialog
    return new Promise((resolve) => {
      this.dialogs.set(id, resolve)
      void this.watchForHang(id)
      this.post({ type: 'dialog', id, kind, options })
    })
  }

  /** While someone waits for the page, it is told when that hangs, and when it no longer does. */
  private async watchForHang(dialog: number): Promise<void> {
    while (this.dialogs.has(dialog)) {
      let isHung = false
      const timer = setTimeout(() => {
        isHung = true
        this.emit('unresponsive')
      }, HANG_MS)
      await this.command('Runtime.evaluate', { expression: '0' }).catch(() => {})
      clearTimeout(timer)
      if (isHung) this.emit('responsive')
      await sleep(LOOK_MS)
    }
  }

  allowsNavigationTo(url: string): boolean {
    if (url === BLANK_PAGE && !this.hasPage) return true
    if (this.ownNavigations > 0) {
      this.ownNavigations -= 1
      return true
    }
    return this.allowsNavigation(url, true)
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

  /** For what is pointless once the page is gone. */
  tell<C extends Parameters<DevTools['send']>[0]>(
    method: C,
    params?: Parameters<typeof DevTools.prototype.send<C>>[1],
  ): void {
    this.command(method, params).catch(() => {})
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
          functionDeclaration: `(delivery) => globalThis.${RECEIVER}?.(delivery)`,
          arguments: [{ value: this.parcels.pack(messages) }],
          silent: true,
        },
        sessionId,
      )
      // The page was left meanwhile.
      .catch(() => {})
  }

  private attach(target: PageTarget): PageTarget {
    this.target = target
    const { devtools, sessionId } = target
    this.listen(devtools, sessionId)
    this.prepared = Promise.all([
      devtools.send('Page.enable', {}, sessionId),
      devtools.send('Runtime.enable', undefined, sessionId),
      // For each error that the page makes, the browser would read again the code it comes from. One
      // that can't be told so is only slower.
      devtools.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }, sessionId).catch(() => {}),
      devtools.send('Runtime.addBinding', { name: BINDING }, sessionId),
      devtools.send(
        'Page.addScriptToEvaluateOnNewDocument',
        { source: pageScript(this.preferences.preload) },
        sessionId,
      ),
      this.prepareWorkers(target),
    ])
    this.prepared.catch(() => {})
    return target
  }

  private async prepareWorkers({ devtools, sessionId: page }: PageTarget): Promise<void> {
    if (fetchableSchemes().length === 0) return
    const source = workerScript()
    devtools.on('Target.attachedToTarget', ({ sessionId }, parent) => {
      if (parent !== page) return
      devtools.send('Runtime.evaluate', { expression: source }, sessionId).catch(() => {})
      devtools.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {})
    })
    await devtools.send(
      'Target.setAutoAttach',
      {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'worker' }],
      },
      page,
    )
  }

  private listen(devtools: DevTools, session: string): void {
    const on = <E extends keyof Events>(event: E, take: (params: Events[E][0]) => void) =>
      devtools.on(event, (params, sessionId) => {
        if (sessionId === session) take(params)
      })
    const isMain = (frameId: string) => frameId === this.frameId

    on('Page.frameDetached', ({ frameId, reason }) => {
      if (reason === 'remove') this.forgetGuest(frameId)
    })
    on('Page.frameNavigated', ({ frame }) => {
      if (!isMain(frame.id)) return
      this.address = frame.url + (frame.urlFragment ?? '')
      this.hasPage ||= frame.url !== BLANK_PAGE && !/^(about|chrome-error):/.test(frame.url)
      this.emit('did-navigate')
    })
    on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (isMain(frameId)) this.address = url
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
      this.tell('Page.handleJavaScriptDialog', { accept })
    })
    on('Inspector.targetCrashed', () =>
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 }),
    )
    on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId: string; isDefault: boolean }
      if (!isDefault || !isMain(frameId)) return
      this.mainContext = context.id
      this.parcels.clear()
      this.dismissDialogs()
      this.emit('context')
    })
    on('Runtime.executionContextsCleared', () => {
      this.mainContext = null
    })
    on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // Frames inside the page have no bridge, whatever they find in their window.
      if (name === BINDING && executionContextId === this.mainContext) {
        this.take(JSON.parse(payload))
      }
    })
  }

  private setFocus(focused: boolean): void {
    if (focused === this.focused) return
    this.focused = focused
    this.emit(focused ? 'focus' : 'blur')
  }

  private forgetGuest(frameId: string): void {
    for (const guest of this.guests) {
      if (guest.frameId === frameId) this.guests.delete(guest)
    }
  }

  private dismissDialogs(): void {
    for (const settle of this.dialogs.values()) settle(undefined)
    this.dialogs.clear()
  }

  private take(message: FromPage): void {
    const sender = this as unknown as WebContents
    switch (message.type) {
      case 'invoke':
        void answerInvoke(sender, message.channel, argsOf(message)).then((answer) =>
          this.post({ type: 'reply', id: message.id, ...answer }),
        )
        break
      case 'send':
        takeMessage(sender, message.channel, argsOf(message))
        break
      case 'service':
        void this.serve(message)
        break
      case 'dialog':
        this.dialogs.get(message.id)?.(message.answer)
        this.dialogs.delete(message.id)
        break
      case 'open-window': {
        const { url, frameName, features } = message
        this.openHandler({ url: toAppUrl(url), frameName, features } as Parameters<OpenHandler>[0])
        break
      }
      case 'focus':
        this.setFocus(message.focused)
        break
      case 'accelerator':
        // Keys reach only the window that has the focus, even before the browser says so.
        this.setFocus(true)
        this.emit('accelerator', message.index)
        break
      case 'visibility':
        this.emit('visibility', message.visible)
        break
      case 'notification':
        this.emit('notification', message.id, message.event)
    }
  }

  private async serve({ id, name, args }: Extract<FromPage, { type: 'service' }>): Promise<void> {
    try {
      const service = this.services[name] as (...values: unknown[]) => unknown
      this.post({ type: 'reply', id, value: await service(...args) })
    } catch (error) {
      this.post({ type: 'reply', id, error: String(error) })
    }
  }
}

/** JSON made null of every `undefined`; the page says where. */
function argsOf({ args, holes }: { args: unknown[]; holes: number[] }): unknown[] {
  for (const index of holes) args[index] = undefined
  return args
}
