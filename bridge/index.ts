import { contextBridge, ipcRenderer, webUtils } from 'electron'
import { BRIDGE_EVENTS, BRIDGE_GROUPS, type VellDesktop } from '../shared/bridge/api'
import { IPC_CHANNELS, MENU_ACTIONS } from '../shared/bridge/channels'

type Listener = (payload?: unknown) => void

function subscribe(channel: string, callback: Listener) {
  const listener = (_event: unknown, payload: unknown) =>
    payload === null ? callback() : callback(payload)
  ipcRenderer.on(channel, listener)
  return () => {
    ipcRenderer.removeListener(channel, listener)
  }
}

const method = (channel: string) =>
  channel.startsWith('event:')
    ? (callback: Listener) => subscribe(channel, callback)
    : (...args: unknown[]) => ipcRenderer.invoke(channel, ...args)

const methods = (channels: Record<string, string>) =>
  Object.fromEntries(Object.entries(channels).map(([name, channel]) => [name, method(channel)]))

const groups = Object.fromEntries(
  Object.entries(BRIDGE_GROUPS).map(([name, channels]) => [name, methods(channels)]),
) as unknown as VellDesktop

const api: VellDesktop = {
  ...groups,
  models: {
    ...groups.models,
    readBuiltin: (force = false) => ipcRenderer.invoke(IPC_CHANNELS.MODELS_BUILTIN_READ, force),
  },
  system: {
    ...groups.system,
    getPathForFile: (file) => webUtils.getPathForFile(file),
    platform: process.platform,
  },
  terminal: {
    ...groups.terminal,
    resize: (workspaceId, cols, rows) =>
      ipcRenderer.invoke(IPC_CHANNELS.TERMINAL_RESIZE, workspaceId, { cols, rows }),
  },
  ui: {
    ...groups.ui,
    setEditorDirty: (dirty, fileName) =>
      ipcRenderer.send(
        IPC_CHANNELS.UI_EDITOR_DIRTY_SET,
        dirty === true,
        typeof fileName === 'string' ? fileName : null,
      ),
  },
  ...(methods(BRIDGE_EVENTS) as unknown as Pick<VellDesktop, keyof typeof BRIDGE_EVENTS>),
  onMenuAction(callback) {
    const ends = MENU_ACTIONS.map((action) => subscribe(action, () => callback(action)))
    return () => {
      for (const end of ends) end()
    }
  },
}

contextBridge.exposeInMainWorld('vellDesktop', api)
