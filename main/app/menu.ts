import { BrowserWindow, Menu, type MenuItemConstructorOptions } from 'electron'
import type { MenuAction } from '../../shared/bridge/channels'
import { i18n, type TextKey, t } from '../../shared/i18n'

type Item = MenuItemConstructorOptions
const separator: Item = { type: 'separator' }

const standard = (role: Item['role'], key: TextKey, accelerator?: string): Item => ({
  role,
  label: t(key),
  ...(accelerator && { accelerator }),
})

const action = (name: MenuAction, key: TextKey, accelerator?: string): Item => ({
  label: t(key),
  click: () => BrowserWindow.getFocusedWindow()?.webContents.send(name),
  ...(accelerator && { accelerator }),
})

export function menuTemplate(
  reload: (ignoreCache: boolean) => void,
  platform: string = process.platform,
): Item[] {
  const isMac = platform === 'darwin'
  return [
    // macOS turns the first menu into the application's own, whatever it is called.
    ...(isMac ? [{ role: 'appMenu' } as const] : []),
    {
      label: t('menu.file'),
      submenu: [
        action('menu:new-session', 'common.newSession'),
        action('menu:new-workspace', 'menu.newWorkspace', 'CmdOrCtrl+Shift+N'),
        action('menu:open-project', 'menu.openProject', 'CmdOrCtrl+O'),
        separator,
        standard('quit', 'app.quit'),
      ],
    },
    {
      label: t('menu.edit'),
      submenu: [
        standard('undo', 'menu.undo'),
        standard('redo', 'menu.redo'),
        separator,
        standard('cut', 'common.cut'),
        standard('copy', 'common.copy'),
        standard('paste', 'common.paste'),
        standard('selectAll', 'common.selectAll'),
      ],
    },
    {
      label: t('menu.view'),
      submenu: [
        // Not the standard reloads: those would lose an unsaved edit without a question.
        { label: t('menu.reload'), accelerator: 'CmdOrCtrl+R', click: () => reload(false) },
        {
          label: t('menu.forceReload'),
          accelerator: 'Shift+CmdOrCtrl+R',
          click: () => reload(true),
        },
        standard('toggleDevTools', 'menu.toggleDevTools'),
        separator,
        standard('resetZoom', 'menu.actualSize'),
        standard('zoomIn', 'menu.zoomIn'),
        standard('zoomOut', 'menu.zoomOut'),
        separator,
        standard('togglefullscreen', 'menu.toggleFullScreen'),
      ],
    },
    {
      label: t('menu.window'),
      submenu: [
        standard('minimize', 'menu.minimize'),
        standard('zoom', 'menu.zoom'),
        ...(isMac
          ? [action('menu:close-session', 'workspaceTabs.closeSessionTab', 'Command+W')]
          : []),
        standard('close', 'menu.close', isMac ? 'Shift+Command+W' : undefined),
      ],
    },
  ]
}

/** Sets the application menu, now and whenever the language changes. */
export function createApplicationMenu(reload: (ignoreCache: boolean) => void): void {
  const build = () => Menu.setApplicationMenu(Menu.buildFromTemplate(menuTemplate(reload)))
  build()
  i18n.on('languageChanged', build)
}
