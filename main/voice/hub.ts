import { t } from '../../shared/i18n'
import { isRecord, messageOf, parseJson } from '../../shared/values'
import { awakeTimeout } from '../base/awake-timeout'

export const HUB = 'https://huggingface.co'
const STALL_MS = 60_000
const MAX_LISTING_BYTES = 8 * 1024 * 1024

export interface HubOptions {
  signal: AbortSignal
  /** How long the hub may send nothing. A whole download has no limit: it may take hours. */
  stallMs?: number
}

/** The body as it arrives. Every failure but the caller's own abort is worded by `describe`. */
async function* receive(
  path: string,
  { signal, stallMs = STALL_MS }: HubOptions,
  describe: (reason: string) => string,
): AsyncGenerator<Uint8Array> {
  signal.throwIfAborted()
  const request = new AbortController()
  const abort = () => request.abort()
  const watchForStall = () =>
    awakeTimeout(() => request.abort(new Error(t('errors.voice.stalled'))), stallMs)
  signal.addEventListener('abort', abort)
  let stopWatching = watchForStall()
  try {
    const { ok, status, body } = await fetch(HUB + path, { signal: request.signal })
    if (!ok || !body) throw new Error(`HTTP ${status}`)
    for await (const chunk of body) {
      // A slow disk is no stall.
      stopWatching()
      yield chunk
      stopWatching = watchForStall()
    }
  } catch (error) {
    signal.throwIfAborted()
    // The cause says more than "fetch failed".
    const reason = messageOf((error as Error).cause ?? '') || messageOf(error)
    throw new Error(describe(reason), { cause: error })
  } finally {
    stopWatching()
    signal.removeEventListener('abort', abort)
    abort()
  }
}

/** The paths of a repository's files in the hub's order, each with its size or else 0. */
export async function listRepoFilesFromHub(
  repo: string,
  options: HubOptions,
): Promise<Map<string, number>> {
  const describe = (reason: string) => t('errors.voice.listFailed', { repo, reason })
  const chunks: Uint8Array[] = []
  let length = 0
  const listing = receive(`/api/models/${repo}/tree/main?recursive=true`, options, describe)
  for await (const chunk of listing) {
    length += chunk.length
    if (length > MAX_LISTING_BYTES) break
    chunks.push(chunk)
  }
  const entries = parseList(Buffer.concat(chunks).toString('utf8'))
  if (!entries) throw new Error(describe(t('errors.voice.noListing')))
  const files = entries.filter(isRecord).filter(({ type }) => type !== 'directory')
  return new Map(files.map(({ path, size }) => [String(path), Number(size) || 0]))
}

function parseList(text: string): unknown[] | null {
  try {
    const value = parseJson(text)
    return Array.isArray(value) ? value : null
  } catch {
    return null
  }
}

/** A file's content as it arrives; fails at the end when it is shorter than `size`. */
export async function* readRepoFile(
  repo: string,
  file: string,
  size: number,
  options: HubOptions,
): AsyncGenerator<Uint8Array> {
  const describe = (reason: string) => t('errors.voice.downloadFailed', { file, reason })
  const name = file.split('/').map(encodeURIComponent).join('/')
  const content = receive(`/${repo}/resolve/main/${name}?download=true`, options, describe)
  let received = 0
  for await (const chunk of content) {
    received += chunk.length
    yield chunk
  }
  if (received < size) throw new Error(describe(t('errors.voice.cutShort', { received, size })))
}
