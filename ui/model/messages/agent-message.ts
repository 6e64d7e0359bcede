import { t } from '../../../shared/i18n'
import { stripInjectedPreamble } from '../../../shared/prompts/planning-prompt'
import { isStoppedAnswer } from '../../../shared/prompts/prompt-outcome'
import { isRecord } from '../../../shared/values'
import { generateId } from '../../ids'
import { boundAccents } from './bounded-accents'
import { splitClaudeCliMarkers } from './claude-cli-markers'
import type { ChatImageAttachment, ChatMessage, ChatToolCall } from './types'

type Fields = Record<string, unknown>

/** A message of the agent, from an event or a stored session, as the chat keeps it. */
export function parseAgentMessage(message: unknown): ChatMessage | null {
  if (typeof message !== 'object' || message === null) return null
  const source = message as Fields
  const base = () => ({
    id: source.id == null ? generateId() : String(source.id),
    timestamp: parseTimestamp(source.timestamp),
  })
  switch (source.role) {
    case 'user': {
      const attachments = extractImageAttachments(source.content)
      return {
        ...base(),
        role: 'user',
        // The agent keeps a prompt with all that was said around it.
        content: stripInjectedPreamble(extractTextContent(source.content)),
        ...(attachments && { attachments }),
      }
    }
    case 'assistant':
      return { ...base(), role: 'assistant', ...assistantFields(source) }
    case 'toolResult':
      return {
        ...base(),
        role: 'toolResult',
        content: Array.isArray(source.content) ? toolResultText(source.content) : '',
        ...(typeof source.toolCallId === 'string' && { toolCallId: source.toolCallId }),
        ...(typeof source.toolName === 'string' && { toolName: source.toolName }),
        ...(typeof source.isError === 'boolean' && { isError: source.isError }),
      }
    default:
      return null
  }
}

function assistantFields(source: Fields): Omit<ChatMessage, 'id' | 'role' | 'timestamp'> {
  const blocks = blocksOf(source.content)
  const thoughts = blocks.filter((block) => block.type === 'thinking')
  const nativeCalls = blocks.filter((block) => block.type === 'toolCall').map(toolCallOf)
  const provider = typeof source.provider === 'string' ? source.provider : undefined
  const text = splitClaudeCliMarkers(extractTextContent(blocks), provider)
  const toolCalls = [...nativeCalls, ...text.toolCalls]
  return {
    content: text.content,
    ...(thoughts.length > 0 && {
      thinking: thoughts.map(({ thinking }) => textOf(thinking)).join(''),
    }),
    ...(toolCalls.length > 0 && { toolCalls }),
    ...(typeof source.model === 'string' && { model: source.model }),
    ...(provider !== undefined && { provider }),
    ...(isStoppedAnswer(source) && { stopped: true as const }),
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '')

function blocksOf(content: unknown): Fields[] {
  return Array.isArray(content) ? content.filter(isRecord) : []
}

function toolCallOf(block: Fields): ChatToolCall {
  return {
    id: String(block.id ?? ''),
    name: String(block.name ?? ''),
    arguments: boundAccents(JSON.stringify(block.arguments ?? {})),
  }
}

/** Below this a number counts seconds, not milliseconds. */
const FIRST_MILLISECONDS = 1e12
/** No date can express what is further from the year 1970, in milliseconds. */
const LAST_DATE = 8.64e15

export function parseTimestamp(raw: unknown): number {
  const isText = typeof raw === 'string' && raw.trim() !== ''
  const number = isText ? Number(raw) : raw
  if (typeof number === 'number' && Number.isFinite(number)) {
    const time = number < FIRST_MILLISECONDS ? number * 1000 : number
    return Math.abs(time) <= LAST_DATE ? time : Date.now()
  }
  const date = isText ? Date.parse(raw) : Number.NaN
  return Number.isNaN(date) ? Date.now() : date
}

function extractTextContent(content: unknown): string {
  if (typeof content === 'string') return content
  return blocksOf(content)
    .filter((block) => block.type === 'text')
    .map((block) => textOf(block.text))
    .join('')
}

/** None whose name has a "+": an SVG may hold the window, and no model takes one. */
const PLAIN_IMAGE = /^image\/[\w.-]+$/

function extractImageAttachments(content: unknown): ChatImageAttachment[] | undefined {
  const images: ChatImageAttachment[] = []
  for (const { type, mimeType, data, name } of blocksOf(content)) {
    if (type !== 'image' || typeof mimeType !== 'string' || typeof data !== 'string') continue
    const named = typeof name === 'string' && name.trim() !== ''
    const fallback = () => t('store.messages.imageFallbackName', { index: images.length + 1 })
    const shown = PLAIN_IMAGE.test(mimeType) ? data : ''
    images.push({ kind: 'image', name: named ? name : fallback(), mimeType, data: shown })
  }
  return images.length > 0 ? images : undefined
}

/** What a tool put out, ready to be shown. */
export const toolResultText = (content: unknown): string =>
  boundAccents(stripAnsi(extractTextContent(content)))

/** Commands to a terminal, from colours to titles, and the wrappers of its links. */
const TERMINAL_CODES =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the escape character is what is looked for
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]P^_][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]+[0-~]|[0-OQ-Z\\`-~])/g

/** The text as a terminal would leave it on the screen; a link's own text stays. */
export const stripAnsi = (text: string): string => text.replace(TERMINAL_CODES, '')
