import { execFileSync } from 'node:child_process'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'

export type PathName = Parameters<Electron.App['getPath']>[0]

function appData(): string {
  const home = homedir()
  if (process.platform === 'win32') return process.env.APPDATA ?? join(home, 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support')
  return process.env.XDG_CONFIG_HOME || join(home, '.config')
}

/** A folder that the user may have renamed or moved; only Linux keeps a record that we can ask. */
function userFolder(name: string): string {
  const usual = join(homedir(), name)
  if (process.platform !== 'linux') return usual
  try {
    const found = execFileSync('xdg-user-dir', [name.toUpperCase()], { encoding: 'utf8' }).trim()
    return found && found !== homedir() ? found : usual
  } catch {
    return usual
  }
}

export function defaultPath(name: PathName, appName: string): string {
  switch (name) {
    case 'home':
      return homedir()
    case 'appData':
      return appData()
    case 'userData':
    case 'sessionData':
      return join(appData(), appName)
    case 'temp':
      return tmpdir()
    case 'exe':
      return process.execPath
    case 'desktop':
    case 'documents':
    case 'downloads':
    case 'music':
    case 'pictures':
    case 'videos':
      return userFolder(name[0]!.toUpperCase() + name.slice(1))
    default:
      throw new Error(`Failed to get '${name}' path`)
  }
}
