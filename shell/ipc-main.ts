import { EventEmitter } from 'node:events'
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'

type Handler = Parameters<IpcMain['handle']>[1]

class Ipc extends EventEmitter implements Pick<IpcMain, 'handle' | 'handleOnce' | 'removeHandler'> {
  private readonly handlers = new Map<string, Handler>()

  handle(channel: string, handler: Handler): void {
    if (this.handlers.has(channel)) {
      throw new Error(`Attempted to register a second handler for '${channel}'`)
    }
    this.handlers.set(channel, handler)
  }

  handleOnce(channel: string, handler: Handler): void {
    this.handle(channel, (event, ...args) => {
      this.removeHandler(channel)
      return handler(event, ...args)
    })
  }

  removeHandler(channel: string): void {
    this.handlers.delete(channel)
  }

  async invoke(event: IpcMainInvokeEvent, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return handler(event, ...args)
  }
}

export const ipcMain = new Ipc()

/** Only the page's main frame has a bridge to speak through. */
const eventOf = (sender: WebContents) => ({
  type: 'frame' as const,
  sender,
  senderFrame: { url: sender.getURL(), parent: null },
  frameId: 0,
  processId: 0,
  defaultPrevented: false,
  preventDefault() {},
})

/** Runs a request of the page; what fails reaches it as text, worded as the real shell does. */
export async function answerInvoke(
  sender: WebContents,
  channel: string,
  args: unknown[],
): Promise<{ value: unknown } | { error: string }> {
  try {
    const event = eventOf(sender) as unknown as IpcMainInvokeEvent
    return { value: await ipcMain.invoke(event, channel, args) }
  } catch (error) {
    return { error: `Error invoking remote method '${channel}': ${error}` }
  }
}

export function takeMessage(sender: WebContents, channel: string, args: unknown[]): void {
  const event = {
    ...eventOf(sender),
    ports: [],
    reply: (name: string, ...values: unknown[]) => sender.send(name, ...values),
  }
  ipcMain.emit(channel, event as unknown as IpcMainEvent, ...args)
}
