/*
 * Renders a list of session messages as one Markdown document: a header with the session's data,
 * then a heading and a body for each message, divided by rules. The role decides both heading and
 * body, and the helpers below pick text, images, thinking and tool calls out of the content, which
 * may be a plain string or an array of blocks. Everything is gathered as lines and joined at the
 * end, so an empty string in a list stands for an empty line.
 */
import { stripInjectedPreamble } from '../../shared/prompts/planning-prompt'
import { isRecord } from '../../shared/values'
import type { SessionRecord } from './session-records'

export interface HistoryMeta {
  title: string
  sessionId: string | null
  projectPath: string | null
  /** ISO 8601; now when absent. */
  exportedAt?: string
}

const EMPTY = '*(empty)*'
const MESSAGE_END = ['', '---', '']

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

function fenced(value: string, language = 'text'): string[] {
  const runs = value.match(/`+/g) ?? []
  const longest = runs.reduce((length, run) => Math.max(length, run.length), 0)
  // One backtick more than the longest run inside, or the value could close its own fence: "a ```
  // b" has a run of 3 and gets a fence of 4. Three is the minimum.
  const fence = '`'.repeat(Math.max(3, longest + 1))
  return [fence + language, value, fence]
}

/** Numbers below this count seconds. */
const FIRST_MILLISECONDS = 1_000_000_000_000

function messageTimestamp({ timestamp }: SessionRecord): string {
  // Text is passed on unparsed, so even "one day" shows up in the heading.
  if (typeof timestamp === 'string') return timestamp.trim() ? timestamp : ''
  if (typeof timestamp !== 'number') return ''
  // 1_700_000_000 is below the limit and is multiplied to 1_700_000_000_000. A number out of a
  // Date's range gives an invalid date, on which toISOString would throw, hence the check that
  // follows.
  const date = new Date(timestamp < FIRST_MILLISECONDS ? timestamp * 1000 : timestamp)
  return Number.isNaN(date.getTime()) ? '' : date.toISOString()
}

function headingFor(role: string, message: SessionRecord): string {
  const { provider, model, toolName, isError } = message
  if (role === 'user') return '## User'
  if (role === 'assistant') {
    const origin = [provider, model].filter(isText).join(' / ')
    return `## Assistant${origin && ` (${origin})`}`
  }
  // Any role not handled above, including unknown ones, is shown as System.
  if (role !== 'toolResult') return '## System'
  const name = isText(toolName) ? `: \`${toolName}\`` : ''
  return `### Tool result${name}${isError === true ? ' (error)' : ''}`
}

/**
 * Content that is no array has no blocks, so callers can pass strings or undefined.
 */
const blocksOf = (content: unknown, type: string): SessionRecord[] =>
  Array.isArray(content) ? content.filter((block) => isRecord(block) && block.type === type) : []

const joined = (blocks: SessionRecord[], field: string) =>
  blocks
    .map((block) => block[field])
    .filter((value) => typeof value === 'string')
    .join('')

const textOf = (content: unknown): string =>
  typeof content === 'string' ? content : joined(blocksOf(content, 'text'), 'text')

function imageLines(content: unknown): string[] {
  const images = blocksOf(content, 'image').map(({ name }) =>
    typeof name === 'string' && name.trim() ? name : 'image',
  )
  return images.length > 0 ? ['', ...images.map((name) => `*[Image: ${name}]*`)] : []
}

function toolArguments(value: unknown): string {
  if (value === undefined) return '{}'
  if (typeof value === 'string') return value
  try {
    // stringify returns undefined for a function or symbol and throws on cycles and BigInts;
    // String covers both.
    return JSON.stringify(value, null, 2) ?? String(value)
  } catch {
    return String(value)
  }
}

function assistantLines({ content }: SessionRecord): string[] {
  const text = textOf(content)
  const thinking = joined(blocksOf(content, 'thinking'), 'thinking')
  const toolCalls = blocksOf(content, 'toolCall')
  const lines: string[] = []
  // The empty mark appears only if there is neither thinking nor a tool call to show.
  if (text) lines.push(text)
  else if (!thinking && toolCalls.length === 0) lines.push(EMPTY)
  lines.push(...imageLines(content))
  if (thinking) {
    lines.push('<details>', '<summary>Thinking</summary>', '', thinking, '', '</details>')
    // Without an empty line, what follows would still be HTML.
    if (toolCalls.length > 0) lines.push('')
  }
  if (toolCalls.length > 0) lines.push('**Tool calls**', '')
  for (const call of toolCalls) {
    const name = isText(call.name) ? call.name : 'tool'
    lines.push(`- \`${name}\``, '', ...fenced(toolArguments(call.arguments), 'json'))
  }
  return lines
}

function bodyLines(role: string, message: SessionRecord): string[] {
  if (role === 'assistant') return assistantLines(message)
  const text = textOf(message.content)
  // Fenced, so that tool output is not rendered as Markdown.
  if (role === 'toolResult') return text ? fenced(text) : [EMPTY]
  if (role !== 'user') return [text || EMPTY]
  // The preamble goes first, so a message made of nothing else is marked as empty.
  return [stripInjectedPreamble(text) || EMPTY, ...imageLines(message.content)]
}

/** A whole session as one document to read or keep. */
export function sessionHistoryToMarkdown(messages: readonly unknown[], meta: HistoryMeta): string {
  const header = [
    `# ${meta.title.trim() || 'Session history'}`,
    '',
    ...(meta.sessionId ? [`- Session ID: \`${meta.sessionId}\``] : []),
    ...(meta.projectPath ? [`- Project: \`${meta.projectPath}\``] : []),
    `- Exported: ${meta.exportedAt ?? new Date().toISOString()}`,
    `- Messages: ${messages.length}`,
    ...MESSAGE_END,
  ]
  const body: string[] = []
  for (const message of messages) {
    // Skipped here, yet still part of the message count in the header.
    if (!isRecord(message)) continue
    const role = typeof message.role === 'string' ? message.role : 'system'
    const time = messageTimestamp(message)
    const heading = headingFor(role, message) + (time && ` · ${time}`)
    for (const line of [heading, '', ...bodyLines(role, message), ...MESSAGE_END]) body.push(line)
  }
  // Drops the empty line after the last rule, so the document ends with the rule and one newline.
  while (body.at(-1) === '') body.pop()
  return `${header.join('\n')}\n${body.join('\n')}\n`
}
