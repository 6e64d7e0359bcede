import type { ContextBridge, IpcRenderer, IpcRendererEvent, WebUtils } from 'electron'
import { pathOf } from './files'
import { holesOf, invoke, send } from './transport'

type Listener = (event: IpcRendererEvent, ...args: unknown[]) => void

const listeners = new Map<string, Listener[]>()

function on(channel: string, listener: Listener) {
  listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
  return ipcRenderer as IpcRenderer
}

function off(channel: string, listener: Listener) {
  const all = listeners.get(channel) ?? []
  const index = all.lastIndexOf(listener)
  if (index >= 0) listeners.set(channel, all.toSpliced(index, 1))
  return ipcRenderer as IpcRenderer
}

export function push(channel: string, args: unknown[]): void {
  const event = { sender: ipcRenderer, ports: [] } as unknown as IpcRendererEvent
  for (const listener of listeners.get(channel) ?? []) listener(event, ...args)
}

const ipcRenderer = {
  invoke: (channel: string, ...args: unknown[]) => invoke(channel, args),
  send: (channel: string, ...args: unknown[]) =>
    send({ type: 'send', channel, args, holes: holesOf(args) }),
  on,
  addListener: on,
  off,
  removeListener: off,
  once(channel: string, listener: Listener) {
    const first: Listener = (...args) => {
      off(channel, first)
      listener(...args)
    }
    return on(channel, first)
  },
  removeAllListeners(channel?: string) {
    if (channel === undefined) listeners.clear()
    else listeners.delete(channel)
    return ipcRenderer as IpcRenderer
  },
} as Pick<
  IpcRenderer,
  | 'invoke'
  | 'send'
  | 'on'
  | 'addListener'
  | 'off'
  | 'removeListener'
  | 'once'
  | 'removeAllListeners'
>
function freeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) freeze(member)
    Object.freeze(value)
  }
  return value
}

const contextBridge = {
  exposeInMainWorld(key, api) {
    Object.defineProperty(window, key, { value: freeze(api), enumerable: true })
  },
} satisfies Pick<ContextBridge, 'exposeInMainWorld'>

const webUtils = { getPathForFile: pathOf } satisfies WebUtils

/** What `require('electron')` answers to the application's bridge script. */
export const rendererApi = { contextBridge, ipcRenderer, webUtils }
