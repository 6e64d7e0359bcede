import type { Dialogs } from '../messages'
import { showOpenDialog, showSaveDialog } from './file-dialog'
import { holdFileEvents } from './files'
import { watchGuests } from './guests'
import { setAccelerators, watchKeys } from './keys'
import { askToReplace, showMessageBox } from './message-box'
import { closeNotification, showNotification } from './notifications'
import { push, rendererApi } from './renderer-api'
import { receive, send, settle } from './transport'
import { watchNewWindows } from './windows'

export { serveSchemes } from './schemes'

const dialogs = {
  message: showMessageBox,
  open: showOpenDialog,
  save: showSaveDialog,
  replace: askToReplace,
} as { [K in keyof Dialogs]: (request: { options: never }) => Promise<unknown> }

receive({
  push: ({ channel, args }) => push(channel, args),
  reply: settle,
  async dialog({ id, kind, options }) {
    const answer = await dialogs[kind]({ options: options as never })
    send({ type: 'dialog', id, answer })
  },
  accelerators: (message) => setAccelerators(message.accelerators),
  notification: showNotification,
  'close-notification': ({ id }) => closeNotification(id),
})

watchKeys()
watchNewWindows()
watchGuests()
holdFileEvents()
for (const type of ['focus', 'blur'] as const) {
  addEventListener(type, (event) => {
    if (event.target === window) send({ type: 'focus', focused: type === 'focus' })
  })
}
document.addEventListener('visibilitychange', () =>
  send({ type: 'visibility', visible: document.visibilityState === 'visible' }),
)
// A close asks the application first: only a page with this listener lets it answer.
addEventListener('beforeunload', (event) => event.preventDefault())

/** Runs the application's bridge script; the shell appends the call. */
export function runPreload(
  preload: (
    require: (name: string) => unknown,
    module: { exports: unknown },
    exports: unknown,
    process: { platform: string },
  ) => void,
  platform: string,
): void {
  const module = { exports: {} }
  const require = (name: string) => {
    if (name === 'electron') return rendererApi
    throw new Error(`module not found: ${name}`)
  }
  preload(require, module, module.exports, { platform })
}
