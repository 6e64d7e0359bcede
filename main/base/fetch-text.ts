export interface FetchTextOptions {
  /** Covers the body too. */
  timeoutMs: number
  maxBytes: number
  headers?: Record<string, string>
}

/** A short text from the network; without a body where the server answered no success. */
export async function fetchText(
  url: string,
  { timeoutMs, maxBytes, headers }: FetchTextOptions,
): Promise<{ status: number; text: string | null }> {
  const response = await fetch(url, { headers, signal: AbortSignal.timeout(timeoutMs) })
  const { status, ok, body } = response
  if (!ok) {
    await body?.cancel()
    return { status, text: null }
  }
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of body ?? []) {
    size += chunk.length
    // Leaving the loop ends the download.
    if (size > maxBytes) throw new Error(`${url} sent more than ${maxBytes} bytes`)
    chunks.push(chunk)
  }
  return { status, text: Buffer.concat(chunks).toString('utf8') }
}
