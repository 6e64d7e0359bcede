/*
 * Turns starting at login on or off. On Linux that means writing or removing a desktop entry in
 * the user's autostart folder; elsewhere Electron's login item settings do it.
 */
import { rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { app } from 'electron'
import { writeStoreFile } from '../base/store-file'

const LINUX_AUTOSTART_FILENAME = 'vell-corvane.desktop'
const APP_DISPLAY_NAME = 'Vell-Corvane'
const APP_COMMENT = 'Automatically start Vell-Corvane at login'

/** Escapes of a desktop entry's text values. */
const entryText = (text: string) =>
  text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\r', '\\r')

/** A program path as the first word of an Exec line. */
function quoteExecPath(path: string): string {
  // Inside the quotes these four characters need a backslash. A percent sign begins a field code
  // in Exec, so a literal one is doubled.
  const quoted = `"${path.replace(/["`$\\]/g, '\\$&')}"`.replaceAll('%', '%%')
  // The entry's text escaping comes on top of the quoting and has to come second: one backslash in
  // the path becomes two above and four here.
  return entryText(quoted)
}

export function desktopEntry(program: string, iconPath: string): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${APP_DISPLAY_NAME}`,
    `Exec=${quoteExecPath(program)}`,
    `Icon=${entryText(iconPath)}`,
    'Terminal=false',
    'X-GNOME-Autostart-enabled=true',
    `Comment=${APP_COMMENT}`,
    '',
  ].join('\n')
}

async function applyLinuxAutostart(enabled: boolean): Promise<void> {
  const configHome = process.env.XDG_CONFIG_HOME?.trim() || join(homedir(), '.config')
  const file = join(configHome, 'autostart', LINUX_AUTOSTART_FILENAME)
  // `force` makes a missing file no error, so switching off twice works.
  if (!enabled) return rm(file, { force: true })
  // An AppImage runs from a temporary mount, so its `execPath` wouldn't hold at the next login;
  // `APPIMAGE` names the image file itself.
  const program = process.env.APPIMAGE?.trim() || process.execPath
  const iconPath = join(process.resourcesPath, 'resources', 'icons', 'icon.png')
  await writeStoreFile(file, desktopEntry(program, iconPath))
}

/** Opens the application at login, or no longer. A development run changes nothing. */
export async function applyRunOnStartup(enabled: boolean): Promise<void> {
  if (!app.isPackaged) return
  if (process.platform === 'linux') await applyLinuxAutostart(enabled)
  else app.setLoginItemSettings({ openAtLogin: enabled })
}
