import { t } from '../../shared/i18n'
import { publicAddressesOf } from './public-address'
import { untilAborted } from './until-aborted'

const MAX_REDIRECTS = 10
export const REDIRECT_STATUS_CODES = [301, 302, 303, 307, 308]

export interface FetchOptions {
  /** Covers the body too. */
  timeoutMs: number
  maxBytes: number
  headers?: Record<string, string>
}

export class BodyTooLargeError extends Error {}

/** A server may send us on within itself or to a public https address, never into the user's network. */
async function fetchFollowing(first: string, init: RequestInit & { signal: AbortSignal }) {
  let url = new URL(first)
  const { origin } = url
  let hasLeft = false
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const response = await fetch(url.href, { ...init, redirect: 'manual' })
    const location = response.headers.get('location')
    if (!REDIRECT_STATUS_CODES.includes(response.status) || !location) return response
    await response.body?.cancel()
    url = new URL(location, url)
    hasLeft ||= url.origin !== origin
    if (hasLeft) await untilAborted(init.signal, publicAddressesOf(url))
  }
  throw new Error(t('errors.download.tooManyRedirects'))
}

/** Something small from the network; without a body where the server answered no success. */
export async function fetchBytes(
  url: string,
  { timeoutMs, maxBytes, headers }: FetchOptions,
): Promise<{ status: number; bytes: Buffer | null }> {
  const response = await fetchFollowing(url, { headers, signal: AbortSignal.timeout(timeoutMs) })
  const { status, ok, body } = response
  if (ok) return { status, bytes: await readBody(response, maxBytes) }
  await body?.cancel()
  return { status, bytes: null }
}

export async function readBody({ url, body }: Response, maxBytes: number): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    // Leaving the loop ends the download.
    if (size > maxBytes) throw new BodyTooLargeError(`${url} sent more than ${maxBytes} bytes`)
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

export async function fetchText(
  url: string,
  options: FetchOptions,
): Promise<{ status: number; text: string | null }> {
  const { status, bytes } = await fetchBytes(url, options)
  return { status, text: bytes?.toString('utf8') ?? null }
}
