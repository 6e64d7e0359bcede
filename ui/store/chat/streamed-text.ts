import { whileShown } from '../shown/navigation'
import type { GetStore, SetStore } from '../store'

type StreamedField = 'streamingContent' | 'streamingThinking'

const STREAMED_DELTA_FIELDS = new Map<unknown, StreamedField>([
  ['text_delta', 'streamingContent'],
  ['thinking_delta', 'streamingThinking'],
])

interface Delta {
  field: StreamedField
  delta: string
  offset: number | undefined
}

export function streamedField(type: unknown): StreamedField | undefined {
  return STREAMED_DELTA_FIELDS.get(type)
}

/** Counts the answers that were finished, each of which made its streamed text void. */
let committed = 0
/** Deltas that wait for the text before them, while it is being fetched. */
let awaiting: Delta[] | null = null

export function forgetStreamedText(): void {
  committed++
}

/**
 * Puts a delta where it belongs: `offset` is the length of the text before it. Null when that text
 * never arrived here.
 */
function placeStreamedDelta(
  current: string,
  delta: string,
  offset: number | undefined,
): string | null {
  // The common case; taking a slice first would cost the length of the text with every delta.
  if (offset === undefined || offset === current.length) return current + delta
  if (offset > current.length) return null
  if (offset + delta.length <= current.length) return current
  return current.slice(0, offset) + delta
}

export function streamDelta(set: SetStore, get: GetStore, delta: Delta): void {
  const placed = placeStreamedDelta(get()[delta.field], delta.delta, delta.offset)
  if (placed !== null) {
    set({ [delta.field]: placed })
  } else if (awaiting) {
    awaiting.push(delta)
  } else {
    void backfillStreamingText(set, get, [delta])
  }
}

/** Fetches what the answer that is being written said before the chat joined it. */
export async function backfillStreamingText(
  set: SetStore,
  get: GetStore,
  missed: Delta[] = [],
): Promise<void> {
  if (awaiting) return
  const isShown = whileShown(get)
  const committedBefore = committed
  awaiting = missed
  const snapshot = await window.vellDesktop.session.getStreamingText().catch(() => null)
  const deltas = awaiting
  awaiting = null
  if (!snapshot || committed !== committedBefore || !isShown()) return

  const { streamingContent, streamingThinking } = get()
  const text = {
    streamingContent: longer(snapshot.content, streamingContent),
    streamingThinking: longer(snapshot.thinking, streamingThinking),
  }
  for (const { field, delta, offset } of deltas) {
    text[field] = placeStreamedDelta(text[field], delta, offset) ?? text[field]
  }
  set(text)
}

const longer = (snapshot: string, current: string) =>
  snapshot.length >= current.length ? snapshot : current
