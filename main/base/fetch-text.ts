export interface FetchOptions {
  /** Covers the body too. */
  timeoutMs: number
  maxBytes: number
  headers?: Record<string, string>
}

export class BodyTooLargeError extends Error {}

/** Something small from the network; without a body where the server answered no success. */
export async function fetchBytes(
  url: string,
  { timeoutMs, maxBytes, headers }: FetchOptions,
): Promise<{ status: number; bytes: Buffer | null }> {
  const response = await fetch(url, { headers, signal: AbortSignal.timeout(timeoutMs) })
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
