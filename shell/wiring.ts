/*
 * Connects the menu with the windows: menu roles get their actions, open windows receive the
 * current accelerators, and an accelerator reported by a page runs its menu item.
 */
import { app } from './app'
import { created } from './contents'
import { clickMenuItem, menuAccelerators, onMenuChange } from './menu'
import { provideRoles } from './menu-roles'
import { BrowserWindow } from './window'

/**
 * Looked up at each call, so a role acts on the window focused at that moment and does nothing
 * without one.
 */
const focused = () => BrowserWindow.getFocusedWindow()
const edit = (command: Parameters<BrowserWindow['webContents']['edit']>[0]) => () =>
  focused()?.webContents.edit(command)

provideRoles({
  quit: () => app.quit(),
  close: () => focused()?.close(),
  minimize: () => focused()?.minimize(),
  togglefullscreen() {
    const window = focused()
    window?.setFullScreen(!window.isFullScreen())
  },
  undo: edit('undo'),
  redo: edit('redo'),
  cut: edit('cut'),
  copy: edit('copy'),
  paste: edit('paste'),
  selectAll: edit('selectAll'),
})

onMenuChange(() => {
  for (const { webContents } of BrowserWindow.getAllWindows()) {
    webContents.post({ type: 'accelerators', accelerators: menuAccelerators() })
  }
})

created.on('contents', (contents) => {
  contents.on('accelerator', clickMenuItem)
})
