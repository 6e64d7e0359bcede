import { chatMemory, type StreamedDelta } from '../shown/chat-memory'
import { whileShown } from '../shown/questions'
import type { GetStore, SetStore } from '../store'

const STREAMED_DELTA_FIELDS = new Map<unknown, StreamedDelta['field']>([
  ['text_delta', 'streamingContent'],
  ['thinking_delta', 'streamingThinking'],
])

export function streamedField(type: unknown): StreamedDelta['field'] | undefined {
  return STREAMED_DELTA_FIELDS.get(type)
}

export function forgetStreamedText(): void {
  chatMemory().finishedAnswers++
}

/**
 * Puts a delta where it belongs: `offset` is the length of the text before it. Null when that text
 * never arrived here.
 */
export function placeStreamedDelta(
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

export function streamDelta(set: SetStore, get: GetStore, delta: StreamedDelta): void {
  const { awaitingDeltas } = chatMemory()
  const placed = placeStreamedDelta(get()[delta.field], delta.delta, delta.offset)
  if (placed !== null) {
    set({ [delta.field]: placed })
  } else if (awaitingDeltas) {
    awaitingDeltas.push(delta)
  } else {
    void backfillStreamingText(set, get, [delta])
  }
}

/** Fetches what the answer that is being written said before the chat joined it. */
export async function backfillStreamingText(
  set: SetStore,
  get: GetStore,
  missed: StreamedDelta[] = [],
): Promise<void> {
  const memory = chatMemory()
  if (memory.awaitingDeltas) return
  const isShown = whileShown(get)
  const { finishedAnswers } = memory
  memory.awaitingDeltas = missed
  const snapshot = await window.vellDesktop.session.getStreamingText().catch(() => null)
  memory.awaitingDeltas = null
  if (!snapshot || memory.finishedAnswers !== finishedAnswers || !isShown()) return

  const { streamingContent, streamingThinking } = get()
  const text = {
    streamingContent: longer(snapshot.content, streamingContent),
    streamingThinking: longer(snapshot.thinking, streamingThinking),
  }
  for (const { field, delta, offset } of missed) {
    text[field] = placeStreamedDelta(text[field], delta, offset) ?? text[field]
  }
  set(text)
}

const longer = (snapshot: string, current: string) =>
  snapshot.length >= current.length ? snapshot : current
