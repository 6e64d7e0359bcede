/*
 * Calls a registered `ipcMain` handler without a window, through an event whose sender frame bears
 * the address that `pageSource` gives: the development server's, or else that of the index file.
 */
import type { IpcMainInvokeEvent } from 'electron'
import { pageSource } from '../main/base/trusted-sender'
import type { RequestArgs, RequestChannel, RequestResult } from '../shared/bridge/contract'
import { ipcMain } from '../shell/electron'

/** Asks the registered handlers as the application's own page would. */
export async function request<C extends RequestChannel>(
  channel: C,
  ...args: RequestArgs<C>
): Promise<RequestResult<C>> {
  const { devServerUrl, indexFile } = pageSource()
  const event = { senderFrame: { url: devServerUrl ?? `file://${indexFile}` } }
  return (await ipcMain.invoke(
    event as unknown as IpcMainInvokeEvent,
    channel,
    args,
  )) as RequestResult<C>
}
