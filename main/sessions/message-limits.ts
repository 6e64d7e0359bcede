import { formatAttachedFile, peelAttachedFiles } from '../../shared/prompts/attached-files'
import { shortenText } from '../../shared/text/shortened-text'
import type { SessionHistoryPage } from '../../shared/types/sessions'
import { isRecord } from '../../shared/values'

// An agent message may carry megabytes. What crosses the bridge is bounded here;
// anything of another shape passes as it is.

const MAX_MESSAGES_FOR_UI = 150
export const MAX_CONTENT_CHARS = 80_000
export const MAX_IMAGE_DATA_CHARS = 2_000_000
const SESSION_HISTORY_PAGE_SIZE = 100

type Shorten = (text: string) => string

const cut = (text: string) => text.slice(0, MAX_CONTENT_CHARS)
const excess = (text: string) => text.length - MAX_CONTENT_CHARS
/** Attached files are shortened each by itself, or the page could not tell them from the prompt. */
const withNotes: Shorten = (prompt) => {
  const { text, files } = peelAttachedFiles(prompt)
  const share = Math.floor(MAX_CONTENT_CHARS / Math.max(1, files.length))
  const blocks = files.map(({ name, content }) =>
    formatAttachedFile(name, shortenText(content, share)),
  )
  return [shortenText(text, MAX_CONTENT_CHARS), ...blocks].join('')
}
const withShortNote: Shorten = (text) => `${cut(text)}\n\n… truncated ${excess(text)} characters`
const withEllipsis: Shorten = (text) => `${cut(text)}…`

/** The record itself when none of the named texts is too long, else a copy. */
function shortenFields<T extends object>(record: T, fields: Record<string, Shorten>): T {
  const changed: Record<string, string> = {}
  for (const [name, shorten] of Object.entries(fields)) {
    const text = (record as Record<string, unknown>)[name]
    if (typeof text === 'string' && text.length > MAX_CONTENT_CHARS) changed[name] = shorten(text)
  }
  return Object.keys(changed).length > 0 ? { ...record, ...changed } : record
}

function trimBlock(block: unknown): unknown {
  if (!isRecord(block)) return block
  if (typeof block.text === 'string') return shortenFields(block, { text: withNotes })
  const isHeavyImage =
    block.type === 'image' &&
    typeof block.data === 'string' &&
    block.data.length > MAX_IMAGE_DATA_CHARS
  return isHeavyImage ? { ...block, data: '', _omitted: true } : block
}

const trimToolCall = (call: unknown) =>
  isRecord(call) ? shortenFields(call, { arguments: withEllipsis, result: withShortNote }) : call

export function trimMessagePayload<T>(message: T): T {
  if (!isRecord(message)) return message
  const { content, toolCalls } = message
  return {
    ...shortenFields(message, {
      content: withNotes,
      result: withShortNote,
      thinking: withEllipsis,
    }),
    ...(Array.isArray(content) && { content: content.map(trimBlock) }),
    ...(Array.isArray(toolCalls) && { toolCalls: toolCalls.map(trimToolCall) }),
  }
}

/** The newest messages of a "get_messages" reply, and whether there were more. */
export function trimGetMessagesResponse<T>(reply: T): T {
  if (!isRecord(reply) || !isRecord(reply.data) || !Array.isArray(reply.data.messages)) return reply
  const { messages } = reply.data
  return {
    ...reply,
    data: {
      ...reply.data,
      messages: messages.slice(-MAX_MESSAGES_FOR_UI).map(trimMessagePayload),
      truncatedFromStart: messages.length > MAX_MESSAGES_FOR_UI,
      totalMessageCount: messages.length,
    },
  }
}

/** Page 1 holds the oldest messages; a page beyond the end is the last one. */
export function pageSessionHistoryMessages(
  messages: SessionHistoryPage['messages'],
  page: number,
  pageSize = SESSION_HISTORY_PAGE_SIZE,
): SessionHistoryPage {
  const size = Math.max(1, Math.trunc(pageSize) || SESSION_HISTORY_PAGE_SIZE)
  const total = messages.length
  const totalPages = Math.max(1, Math.ceil(total / size))
  const wanted = Number.isFinite(page) ? Math.trunc(page) : 1
  const shown = Math.min(Math.max(1, wanted), totalPages)
  return {
    messages: messages.slice((shown - 1) * size, shown * size),
    total,
    page: shown,
    pageSize: size,
    totalPages,
  }
}
