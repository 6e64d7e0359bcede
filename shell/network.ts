import { readFile } from 'node:fs/promises'
import { dirname, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Protocol } from 'devtools-protocol'
import { lookup } from 'mrmime'
import { BLANK_PAGE, isGuestAddress, isPageAddress, toAppUrl } from './addresses'
import type { Guest } from './contents'
import type { DevTools } from './devtools'
import { PARCEL_PATH } from './messages'
import { answerScheme, type Reply } from './protocol'
import { allowsRequest } from './session'
import type { PageContents } from './web-contents'

type Paused = Protocol.Fetch.RequestPausedEvent

/** Every open page, by the id of its main frame. */
export const pages = new Set<PageContents>()

/** The folders whose files the application's pages may load. */
const roots = new Set<string>()
export const servePageFolder = (indexFile: string) => roots.add(dirname(indexFile) + sep)

/** A preview's frames and requests reach beyond the page only by leave of the page's policy. */
const withGuests = (html: Buffer): Buffer =>
  Buffer.from(
    html
      .toString('utf8')
      .replace(
        /(<meta[^>]*Content-Security-Policy[^>]*content=")/i,
        "$1frame-src 'self' https://*.preview.invalid; ",
      ),
  )

const blankPage: Reply = {
  status: 200,
  headers: [['content-type', 'text/html']],
  body: Buffer.from('<title> </title><style>:root{color-scheme:dark}</style>'),
}

/** Only the page itself gets what is meant for it, not a frame inside it. */
function answerParcel({ frameId, request }: Paused): Reply | undefined {
  const { pathname } = new URL(request.url)
  if (!isPageAddress(request.url) || !pathname.startsWith(PARCEL_PATH)) return undefined
  const text = pageOf(frameId)?.parcels.take(Number(pathname.slice(PARCEL_PATH.length)))
  // As JSON, since a piece may begin or end within a character.
  return text ? { status: 200, body: Buffer.from(JSON.stringify(text)) } : { status: 404 }
}

async function readReply(url: string): Promise<Reply> {
  if (url === BLANK_PAGE) return blankPage
  const { pathname } = new URL(url)
  const path = fileURLToPath(`file://${pathname}`)
  const isPage = isPageAddress(url)
  if (isPage && ![...roots].some((root) => path.startsWith(root))) return { status: 404 }
  const body = await readFile(path).catch(() => null)
  if (!body) return { status: 404 }
  const type = lookup(path) ?? 'application/octet-stream'
  return {
    status: 200,
    headers: [['content-type', type]],
    body: isPage && type === 'text/html' ? withGuests(body) : body,
  }
}

const pageOf = (frameId: string) => [...pages].find((page) => page.frameId === frameId)

/** The embedded view that a frame belongs to. Frames inside a view count as any of the views. */
function guestsOf(frameId: string) {
  const guests = [...pages].flatMap((page) => [...page.guests])
  const own = guests.filter((guest) => guest.frameId === frameId)
  return own.length > 0 ? own : guests
}

async function isAllowed({ request, frameId, resourceType }: Paused): Promise<boolean> {
  const page = pageOf(frameId)
  const isDocument = resourceType === 'Document'
  if (page) return !isDocument || page.allowsNavigationTo(request.url)
  // The application's own files are no secret, and its workers have no frame to know them by.
  if (isPageAddress(request.url) && !isDocument) return true
  const guests = guestsOf(frameId)
  const starting = guests.find((guest) => !guest.frameId && guest.url === request.url)
  const mayNavigate = (guest: Guest) =>
    guest.allowsNavigation(request.url, guest.frameId === frameId)
  if (isDocument && starting) starting.frameId = frameId
  else if (isDocument && !guests.every(mayNavigate)) return false
  const url = toAppUrl(request.url)
  const views = starting ? [starting] : guests
  // The same file from another view's origin would speak in that view's name, and a worker that
  // has outlived its view in nobody's.
  const isForeign = (guest: Guest) => new URL(guest.url).origin !== new URL(request.url).origin
  if (isGuestAddress(request.url) && (views.length === 0 || views.some(isForeign))) return false
  const answers = await Promise.all(views.map((guest) => allowsRequest(guest.session, url)))
  return answers.every(Boolean)
}

async function answer(devtools: DevTools, paused: Paused): Promise<void> {
  const { requestId, request } = paused
  if (!(await isAllowed(paused))) {
    await devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    return
  }
  const { url, method, headers: asked } = request
  const isServed = isPageAddress(url) || isGuestAddress(url)
  const reply =
    answerParcel(paused) ??
    (await answerScheme(url, method, asked as Record<string, string>)) ??
    (isServed ? await readReply(url) : undefined)
  if (!reply) {
    await devtools.send('Fetch.continueRequest', { requestId })
    return
  }
  const { status, headers = [], body } = reply
  await devtools.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: status,
    responseHeaders: headers.map(([name, value]) => ({ name, value })),
    // The protocol is typed for base64, but bytes travel as they are.
    body: body as unknown as string,
  })
}

/** Stands between the browser and everything that its pages load. */
export function serveRequests(devtools: DevTools): void {
  devtools.on('Fetch.requestPaused', (paused) => {
    // A page that is gone needs no answer.
    answer(devtools, paused).catch(() => {})
  })
  devtools.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] }).catch(() => {})
}
