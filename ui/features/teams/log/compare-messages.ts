import type { ChatMessage } from '../../../model/messages/types'

/** A long text may have been cut on its way; this much of it tells which one it is. */
const COMPARED_HEAD_CHARS = 200
/** Times may have lost their fraction in the file. */
const CLOCK_TOLERANCE_MS = 1000

/** Whether a transcript has a finished message already: it is then the last of its kind. */
export function hasMessage(messages: readonly ChatMessage[], finished: ChatMessage): boolean {
  const last = messages.findLast(({ role }) => role === finished.role)
  return (
    last !== undefined &&
    last.timestamp > finished.timestamp - CLOCK_TOLERANCE_MS &&
    sameText(last.content, finished.content) &&
    sameText(last.thinking, finished.thinking) &&
    callIds(last) === callIds(finished)
  )
}

function sameText(committed = '', live = ''): boolean {
  if (committed === live) return true
  const head = (text: string) => text.slice(0, COMPARED_HEAD_CHARS)
  return (
    Math.min(committed.length, live.length) >= COMPARED_HEAD_CHARS && head(committed) === head(live)
  )
}

const callIds = ({ toolCalls = [] }: ChatMessage) => toolCalls.map(({ id }) => id).join()

export const sameTranscript = (
  previous: readonly ChatMessage[],
  next: readonly ChatMessage[],
): boolean =>
  previous.length === next.length && previous.every(({ id }, place) => id === next[place]?.id)
