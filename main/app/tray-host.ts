import { runProcess } from '../base/run-process'

const SNI_WATCHER_NAME = 'org.kde.StatusNotifierWatcher'
const SNI_WATCHER_PATH = '/StatusNotifierWatcher'
const DBUS_PROBE_TIMEOUT_MS = 2000

type DbusCall = (args: string[]) => Promise<string>

const dbusSend: DbusCall = (args) =>
  runProcess('dbus-send', ['--session', '--print-reply', ...args], {
    timeoutMs: DBUS_PROBE_TIMEOUT_MS,
  }).then(
    ({ code, stdout }) => (code === 0 ? stdout : ''),
    () => '',
  )

function booleanIn(reply: string): boolean | null {
  if (/boolean\s+true/.test(reply)) return true
  return /boolean\s+false/.test(reply) ? false : null
}

/** Whether the Linux desktop shows tray icons: without a host, a hidden window would be lost. */
export async function detectLinuxTrayHost(call: DbusCall = dbusSend): Promise<boolean> {
  const owned = await call([
    '--dest=org.freedesktop.DBus',
    '/org/freedesktop/DBus',
    'org.freedesktop.DBus.NameHasOwner',
    `string:${SNI_WATCHER_NAME}`,
  ])
  if (!booleanIn(owned)) return false
  const registered = await call([
    `--dest=${SNI_WATCHER_NAME}`,
    SNI_WATCHER_PATH,
    'org.freedesktop.DBus.Properties.Get',
    `string:${SNI_WATCHER_NAME}`,
    'string:IsStatusNotifierHostRegistered',
  ])
  return booleanIn(registered) !== false
}
