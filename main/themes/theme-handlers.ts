import { BrowserWindow } from 'electron'
import { handle, handleWithEvent } from '../base/handle'
import { listUserThemes, themesDir } from './user-themes'
import { toWindowBackgroundColor } from './window-background'

export function registerThemeHandlers(): void {
  handle('themes:list', () => listUserThemes(themesDir()))
  handleWithEvent('themes:set-window-background', ({ sender }, value) => {
    const color = toWindowBackgroundColor(value)
    if (color) BrowserWindow.fromWebContents(sender)?.setBackgroundColor(color)
  })
}
