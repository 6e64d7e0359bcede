import type { CustomScheme, Protocol } from 'electron'
import { SCHEME_PATH, STREAM_HEADER, STREAM_PATH } from './messages'

type Handler = Parameters<Protocol['handle']>[1]
type Reader = ReadableStreamDefaultReader<Uint8Array>

const PIECE_BYTES = 16 * 1024 * 1024

const fetchable = new Set<string>()
const handlers = new Map<string, Handler>()
const streams = new Map<string, Reader>()
let lastStream = 0

export const protocol = {
  registerSchemesAsPrivileged(schemes: CustomScheme[]) {
    for (const { scheme, privileges } of schemes) {
      if (privileges?.supportFetchAPI) fetchable.add(scheme)
    }
  },
  handle(scheme, handler) {
    handlers.set(scheme, handler)
  },
  unhandle(scheme) {
    handlers.delete(scheme)
  },
  isProtocolHandled: (scheme) => handlers.has(scheme),
} satisfies Pick<
  Protocol,
  'registerSchemesAsPrivileged' | 'handle' | 'unhandle' | 'isProtocolHandled'
>

export const fetchableSchemes = (): string[] => [...fetchable]

export interface Reply {
  status: number
  headers?: [string, string][]
  body?: Buffer
}

async function nextPiece(reader: Reader): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  for (let size = 0; size < PIECE_BYTES; ) {
    const { done, value } = await reader.read()
    if (done) break
    chunks.push(value)
    size += value.length
  }
  return Buffer.concat(chunks)
}

async function continueStream(id: string, method: string): Promise<Reply> {
  const reader = streams.get(id)
  if (!reader) return { status: 404 }
  if (method === 'DELETE') {
    streams.delete(id)
    await reader.cancel()
    return { status: 204 }
  }
  const body = await nextPiece(reader)
  if (body.length === 0) streams.delete(id)
  return { status: 200, body }
}

async function start(path: string, request: RequestInit): Promise<Reply> {
  const [scheme = '', ...rest] = path.split('/')
  const handler = handlers.get(scheme)
  if (!handler) return { status: 404 }
  const response = await handler(new Request(`${scheme}://${rest.join('/')}`, request))
  const headers = [...response.headers]
  if (!response.body) return { status: response.status, headers }
  lastStream += 1
  const id = String(lastStream)
  streams.set(id, response.body.getReader() as Reader)
  return { status: response.status, headers: [...headers, [STREAM_HEADER, id]] }
}

/** Answers what the page's `fetch` asks on behalf of a scheme; undefined for other requests. */
export function answerScheme(
  url: string,
  method: string,
  headers: Record<string, string>,
): Promise<Reply> | undefined {
  const { pathname, search } = new URL(url)
  if (pathname.startsWith(STREAM_PATH)) {
    return continueStream(pathname.slice(STREAM_PATH.length), method)
  }
  if (!pathname.startsWith(SCHEME_PATH)) return undefined
  return start(pathname.slice(SCHEME_PATH.length) + search, { method, headers })
}
