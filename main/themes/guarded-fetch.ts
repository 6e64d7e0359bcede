import type { IncomingMessage } from 'node:http'
import { request } from 'node:https'
import { t } from '../../shared/i18n'
import { REDIRECT_STATUS_CODES } from '../base/fetch-text'
import { untilAborted } from '../base/until-aborted'
import { assertSafeThemeUrl } from './safe-address'

const THEME_FETCH_TIMEOUT_MS = 10_000
const MAX_THEME_REDIRECTS = 5

/** Asks once, over a connection of its own to an address that was checked. */
async function get(url: URL): Promise<IncomingMessage> {
  const signal = AbortSignal.timeout(THEME_FETCH_TIMEOUT_MS)
  const addresses = await untilAborted(signal, assertSafeThemeUrl(url))
  return new Promise((resolve, reject) => {
    const sent = request(url, {
      agent: false,
      signal,
      lookup: (_host, { all }, done) =>
        all ? done(null, addresses) : done(null, addresses[0]!.address, addresses[0]!.family),
    })
    sent.once('error', (error) => reject(signal.aborted ? signal.reason : error))
    sent.once('response', (response) => {
      // The limit covers the body too, whose reader learns why it ends.
      signal.addEventListener('abort', () => response.destroy(signal.reason))
      resolve(response)
    })
    // Status 101 comes as neither a response nor an error, and takes the connection out of the limit.
    sent.once('upgrade', (response, socket) => {
      socket.destroy()
      resolve(response)
    })
    sent.end()
  })
}

/** The system's own words are "getaddrinfo ENOTFOUND". */
const nameUnreachable = (host: string) => (cause: unknown) => {
  const { syscall = '' } = cause as NodeJS.ErrnoException
  if (!['getaddrinfo', 'connect'].includes(syscall)) throw cause
  throw new Error(t('errors.theme.hostUnreachable', { host }), { cause })
}

/** The answer after all redirects, each of which is checked like the first address. */
export async function guardedFetch(address: string): Promise<IncomingMessage> {
  let url = new URL(address)
  for (let redirects = 0; ; redirects++) {
    const response = await get(url).catch(nameUnreachable(url.host))
    const status = response.statusCode ?? 0
    if (!REDIRECT_STATUS_CODES.includes(status)) return response
    response.on('error', () => {}).destroy()
    if (redirects === MAX_THEME_REDIRECTS) {
      throw new Error(t('errors.theme.tooManyRedirects', { max: MAX_THEME_REDIRECTS }))
    }
    const { location } = response.headers
    if (!location) throw new Error(t('errors.theme.redirectMissingLocation', { status }))
    url = new URL(location, url)
  }
}

/** Null once the body passes the limit; nothing more of it is read then. */
async function readCapped(response: IncomingMessage, limit: number): Promise<Buffer | null> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    size += chunk.length
    if (size > limit) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

export async function readCappedText(response: IncomingMessage, limit: number): Promise<string> {
  const bytes = await readCapped(response, limit)
  if (!bytes) throw new Error(t('errors.theme.fileTooLarge', { limit }))
  return new TextDecoder().decode(bytes)
}

export async function readCappedBytes(response: IncomingMessage, limit: number): Promise<Buffer> {
  const bytes = await readCapped(response, limit)
  if (!bytes) throw new Error(t('errors.theme.screenshotTooLarge', { limit }))
  return bytes
}

/** Fails with the given text, and drops the body, unless the server answered with success. */
export function requireSuccess(
  response: IncomingMessage,
  describe: (status: number) => string,
): void {
  const status = response.statusCode ?? 0
  if (status >= 200 && status < 300) return
  response.on('error', () => {}).destroy()
  throw new Error(describe(status))
}
