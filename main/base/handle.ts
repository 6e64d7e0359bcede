import { BrowserWindow, type IpcMainInvokeEvent, ipcMain } from 'electron'
import { CodedError } from '../../shared/bridge/coded-error'
import type {
  BridgeMessages,
  Broadcast,
  MessageChannel,
  RequestArgs,
  RequestChannel,
  RequestResult,
} from '../../shared/bridge/contract'
import { messageOf } from '../../shared/values'
import { asRequest } from './current-request'
import { assertTrustedSender } from './trusted-sender'

let hold: { until: Promise<unknown>; except: string[] } | undefined

/** Lets requests wait until then, save on the given channels. */
export function holdRequests(until: Promise<unknown>, except: string[]): void {
  hold = { until, except }
  void until.then(() => {
    hold = undefined
  })
}

/**
 * Answers the page's requests on a channel. The arguments have the contract's types but come
 * from outside: check their shape before use.
 */
export function handle<C extends RequestChannel>(
  channel: C,
  fn: (...args: RequestArgs<C>) => RequestResult<C> | Promise<RequestResult<C>>,
): void {
  handleWithEvent(channel, (_event, ...args) => fn(...args))
}

/** As `handle`, for the few that need the window which asks. */
export function handleWithEvent<C extends RequestChannel>(
  channel: C,
  fn: (
    event: IpcMainInvokeEvent,
    ...args: RequestArgs<C>
  ) => RequestResult<C> | Promise<RequestResult<C>>,
): void {
  ipcMain.handle(channel, async (event, ...args) => {
    assertTrustedSender(event)
    if (hold && !hold.except.includes(channel)) await hold.until
    try {
      return await asRequest(() => fn(event, ...(args as RequestArgs<C>)))
    } catch (error) {
      if (error instanceof CodedError) throw error
      // The shell would put the name of the error's class before what the user reads.
      throw new Error(messageOf(error), { cause: error })
    }
  })
}

/** For requests whose answer holds the text of a failure. */
export const failure = (error: unknown) => ({ ok: false as const, error: messageOf(error) })

/** Takes messages that have no answer; one from a stranger is dropped. */
export function receive<C extends MessageChannel>(channel: C, fn: BridgeMessages[C]): void {
  ipcMain.on(channel, (event, ...args) => {
    try {
      assertTrustedSender(event)
    } catch {
      return
    }
    ;(fn as (...values: unknown[]) => void)(...args)
  })
}

/** Sends a push to every open window. */
export const broadcast: Broadcast = (channel, payload) => {
  for (const window of BrowserWindow.getAllWindows()) {
    if (!window.isDestroyed()) window.webContents.send(channel, payload)
  }
}
