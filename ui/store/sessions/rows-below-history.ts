import type { ChatMessage } from '../../model/messages/types'
import { isSamePrompt } from '../../model/sessions/fork-points'
import { isRefusalNotice } from '../prompts/refusal'

/**
 * Finds the shown rows that a loaded history doesn't replace: the latest notices and, with
 * `isTurnNews`, what the running turn brought while the history was on its way.
 */
export function staysBelow(
  history: ChatMessage[],
  { isTurnNews }: { isTurnNews: boolean },
): (row: ChatMessage) => boolean {
  const isNotice = isLatestNotice(history)
  const isNews = isMissingIn(history)
  return (row) => (row.role === 'system' ? isNotice(row) : isTurnNews && isNews(row))
}

/** No history holds what the page itself told last, such as that the agent died. */
function isLatestNotice(history: ChatMessage[]): (notice: ChatMessage) => boolean {
  const latest = history.at(-1)?.timestamp ?? 0
  const told = new Set(history.flatMap((row) => (row.role === 'system' ? momentOf(row) : [])))
  return (notice) =>
    notice.timestamp >= latest &&
    !told.has(momentOf(notice)) &&
    !notice.historyTruncation &&
    !isRefusalNotice(notice)
}

const momentOf = ({ timestamp, content }: ChatMessage) => `${timestamp} ${content}`

/** A message that came meanwhile may stand in the history too, or have come after it was read. */
function isMissingIn(history: ChatMessage[]): (row: ChatMessage) => boolean {
  const calls = new Set(history.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)))
  const answered = new Set(history.map(({ toolCallId }) => toolCallId))
  return ({ role, content, timestamp, toolCallId, toolCalls = [] }) => {
    if (toolCallId) return !answered.has(toolCallId)
    // A live turn has its calls in a row of their own, the history with the text before them.
    if (content === '' && toolCalls.length > 0) return toolCalls.some(({ id }) => !calls.has(id))
    return !history.some(
      (known) =>
        known.role === role && known.timestamp >= timestamp && isSamePrompt(content, known.content),
    )
  }
}
