import type { WebPreferences } from 'electron'
import { guestOrigin, toBrowserUrl } from './addresses'
import { Contents, created, type Guest } from './contents'
import { allows } from './events'
import { kindOfPath, listFolder } from './folders'
import { type GuestRequest, PICKED_FILES, type Services } from './messages'
import { hasPermissionHandlers } from './permissions'
import { sessionOf } from './session'
import type { PageContents } from './web-contents'

async function pathOfFile(page: PageContents, index: number): Promise<string> {
  const { result } = await page.command('Runtime.evaluate', {
    expression: `${PICKED_FILES}[${index}]`,
  })
  const objectId = result.objectId!
  const { path } = await page.command('DOM.getFileInfo', { objectId })
  page.tell('Runtime.releaseObject', { objectId })
  return path
}

async function attachGuest(page: PageContents, { src, partition, plugins }: GuestRequest) {
  const preferences: WebPreferences = { plugins, partition }
  const params = { src, partition }
  if (!allows(page, 'will-attach-webview', {}, preferences, params)) return null
  // The application may have put it elsewhere.
  const place = preferences.partition ?? ''
  if (!hasPermissionHandlers(sessionOf(place))) {
    console.error(`No view in "${place}": without handlers Electron would grant it everything.`)
    return null
  }
  const url = toBrowserUrl(params.src, guestOrigin(place))
  const contents = new Contents('webview', sessionOf(place))
  // A request never names the fragment.
  const guest: Guest = Object.assign(contents, { url: url.replace(/#.*/s, '') })
  page.guests.add(guest)
  created.emit('contents', guest)
  page.emit('did-attach-webview', {}, guest)
  const scripts = preferences.javascript === false ? '' : 'allow-scripts allow-forms'
  // A sandboxed frame has no viewer for PDF files.
  return { url, sandbox: preferences.plugins ? null : `allow-same-origin ${scripts}`.trim() }
}

export const servicesFor = (page: PageContents): Services => ({
  listFolder,
  kindOfPath,
  pathsOfFiles: (count) =>
    Promise.all(Array.from({ length: count }, (_, index) => pathOfFile(page, index))),
  attachGuest: (request) => attachGuest(page, request),
})
