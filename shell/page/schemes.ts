import { SCHEME_PATH, STREAM_HEADER, STREAM_PATH } from '../messages'

/** Reads the body piece by piece, so that a file of any size passes. */
function bodyOf(id: string, get: typeof fetch): ReadableStream<Uint8Array> {
  const address = `${location.origin}${STREAM_PATH}${id}`
  return new ReadableStream({
    async pull(controller) {
      const piece = await get(address)
      if (!piece.ok) return controller.error(new TypeError('Failed to fetch'))
      const bytes = new Uint8Array(await piece.arrayBuffer())
      if (bytes.length === 0) controller.close()
      else controller.enqueue(bytes)
    },
    async cancel() {
      await get(address, { method: 'DELETE' })
    },
  })
}

/** Lets `fetch` reach the application's own schemes, which no browser knows. */
export function serveSchemes(schemes: string[]): void {
  const get = globalThis.fetch.bind(globalThis)
  globalThis.fetch = async (input, init) => {
    const address = input instanceof Request ? input.url : String(input)
    const scheme = schemes.find((name) => address.startsWith(`${name}://`))
    if (!scheme) return get(input, init)
    const path = `${scheme}/${address.slice(scheme.length + 3)}`
    const answer = await get(`${location.origin}${SCHEME_PATH}${path}`, init)
    const id = answer.headers.get(STREAM_HEADER)
    if (!id) return answer
    const { status, statusText, headers } = answer
    return new Response(bodyOf(id, get), { status, statusText, headers })
  }
}
