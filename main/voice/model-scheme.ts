import { constants, type Stats } from 'node:fs'
import { access, open, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { VOICE_PROTOCOL_HOST, VOICE_PROTOCOL_SCHEME } from '../../shared/settings/voice-models'
import { isPathWithin } from '../base/confinement'

const PIECE_BYTES = 1024 * 1024
const PARENT_SEGMENT = /(^|[/\\])\.\.([/\\]|$)/

const CONTENT_TYPES: Record<string, string> = {
  '.json': 'application/json',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
}

/** The page's origin is not the scheme's. Without this it could not even read that a file is missing. */
const ANY_ORIGIN = { 'Access-Control-Allow-Origin': '*' }

const voiceContentType = (path: string): string =>
  CONTENT_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream'

function resolveVoiceProtocolPath(url: string, modelsDir: string): string | null {
  try {
    // Before the address is parsed, which would resolve the dots without a trace.
    if (PARENT_SEGMENT.test(decodeURIComponent(url))) return null
    const { protocol, host, pathname } = new URL(url)
    if (protocol !== `${VOICE_PROTOCOL_SCHEME}:` || host !== VOICE_PROTOCOL_HOST) return null
    const path = join(modelsDir, ...decodeURIComponent(pathname).split(/[/\\]+/))
    return isPathWithin(path, modelsDir) ? path : null
  } catch {
    return null
  }
}

/**
 * Reads a piece only when it is asked for, and keeps the file closed in between: the engines drop
 * some answers unread, and on Windows an open file would keep its model from being removed.
 */
function streamFile(path: string, { size, mtimeMs }: Stats): ReadableStream<Uint8Array> {
  let position = 0
  return new ReadableStream({
    async pull(controller) {
      if (position === size) return controller.close()
      const file = await open(path)
      try {
        const piece = new Uint8Array(Math.min(PIECE_BYTES, size - position))
        const { bytesRead } = await file.read(piece, 0, piece.length, position)
        const isSameFile = bytesRead > 0 && (await file.stat()).mtimeMs === mtimeMs
        if (!isSameFile) throw new Error(`${path} changed while it was read`)
        position += bytesRead
        controller.enqueue(piece.subarray(0, bytesRead))
      } finally {
        await file.close()
      }
    },
  })
}

const statReadable = (path: string): Promise<Stats | null> =>
  access(path, constants.R_OK)
    .then(() => stat(path))
    .catch(() => null)

/** Hands a stored model's file to the page. Never fails: every problem is "Not found". */
export async function handleVoiceProtocolRequest(
  url: string,
  modelsDir: string,
): Promise<Response> {
  const path = resolveVoiceProtocolPath(url, modelsDir)
  const stats = path ? await statReadable(path) : null
  if (!path || !stats?.isFile()) {
    return new Response('Not found', { status: 404, headers: ANY_ORIGIN })
  }
  return new Response(streamFile(path, stats), {
    headers: {
      'Content-Type': voiceContentType(path),
      'Content-Length': String(stats.size),
      ...ANY_ORIGIN,
    },
  })
}
